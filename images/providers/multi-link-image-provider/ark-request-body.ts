import type { ImageProfile } from '../../../contract/images/channels.ts';
import { buildBody, PROTOCOL } from '../sop-seedream-flash.ts';
import type { ImageRequest } from './order-types.ts';

/** What the service of a channel gets, as JSON. The photos have many megabytes, so they are never copied into it. */
export function requestBody(
  channel: ImageProfile,
  { model, prompt, width, height }: ImageRequest,
  photos: Blob[],
): Blob {
  const slot = { width, height };
  const images = photos.map((_, index) => `photo ${index + 1}`);
  const { image, ...rest } =
    channel.protocol === PROTOCOL
      ? // All models of the family take the same.
        model
        ? { ...buildBody({ prompt, slot, images }), model: channel.model }
        : buildBody({ profile: channel, prompt, slot, images })
      : earlierBody(channel, prompt, images);
  const pieces = photos.flatMap((photo, index) => (index > 0 ? [',', photo] : [photo]));
  const written = Array.isArray(image) ? ['[', ...pieces, ']'] : pieces;
  return new Blob([JSON.stringify(rest).slice(0, -1), ',"image":', ...written, '}']);
}

/** For the models before Seedream 5.0 Flash. */
function earlierBody({ model }: ImageProfile, prompt: string | undefined, image: string[]) {
  return {
    model,
    prompt,
    image,
    size: '2K',
    output_format: 'png',
    response_format: 'b64_json',
    watermark: false,
    stream: false,
  };
}
