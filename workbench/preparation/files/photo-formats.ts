import { IMAGE_FORMATS } from '../../../contract/images/formats.ts';

/** What a product's photos may be. */
const EXTENSIONS: string[] = [IMAGE_FORMATS.png, IMAGE_FORMATS.jpeg, IMAGE_FORMATS.webp].flatMap(
  ({ extensions }) => extensions,
);

/** In small letters and without the dot. Undefined when the name isn't that of a photo. */
export function photoExtension(name: string): string | undefined {
  const extension = /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase();
  return EXTENSIONS.find(known => known === extension);
}

/** The bytes of an upload, or undefined when it isn't in Base64. */
export function uploadedBytes(data: unknown): Buffer | undefined {
  if (typeof data !== 'string' || !/^[A-Za-z0-9+/]*={0,2}$/.test(data)) return undefined;
  return Buffer.from(data, 'base64');
}
