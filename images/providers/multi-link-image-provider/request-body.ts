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
  { model, prompt, width, height }: ImageRequest,
  photos: string[],
): Promise<Blob> {
  const slot = { width, height };
  const { image, ...rest } =
    channel.protocol === PROTOCOL
      ? // All models of the family take the same.
        model
        ? { ...buildBody({ prompt, slot, images: photos }), model: channel.model }
        : buildBody({ profile: channel, prompt, slot, images: photos })
      : earlierBody(channel, prompt, photos);
  const pieces: BlobPart[] = [];
  for (const photo of photos) pieces.push(pieces.length > 0 ? ',' : '', await photoPiece(photo));
  const written = Array.isArray(image) ? ['[', ...pieces, ']'] : pieces;
  return new Blob([JSON.stringify(rest).slice(0, -1), ',"image":', ...written, '}']);
}

/** A photo as a piece of JSON. The address of data needs no escapes. */
export async function photoPiece(photo: string): Promise<Blob> {
  await setImmediate();
  return new Blob([`"${photo}"`]);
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
