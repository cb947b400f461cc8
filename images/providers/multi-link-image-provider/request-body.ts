import { setImmediate } from 'node:timers/promises';
import type { ImageProfile } from '../../../contract/image-profiles.ts';
import { buildBody, PROTOCOL } from '../sop-seedream-flash.ts';
import type { ImageRequest } from './request.ts';

/**
 * What the service of a channel gets, as JSON. The photos have many megabytes, and nothing else can run while one is copied.
 * So each is a piece of its own, and takes its turn.
 */
export async function requestBody(
  channel: ImageProfile,
  { prompt, width, height }: ImageRequest,
  photos: string[],
): Promise<Blob> {
  const { image, ...rest } =
    channel.protocol === PROTOCOL
      ? buildBody({ profile: channel, prompt, slot: { width, height }, images: photos })
      : earlierBody(channel, prompt, photos);
  const pieces: BlobPart[] = [];
  for (const photo of photos) {
    await setImmediate();
    // The address of data needs no escapes.
    pieces.push(pieces.length > 0 ? ',' : '', new Blob([`"${photo}"`]));
  }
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
