import { IMAGE_FORMATS, imageFormat } from '../../contract/images/formats.ts';

/** Whether a file holds several pictures that are shown one after the other. */
export function isAnimated(bytes: Buffer): boolean {
  switch (imageFormat(bytes)) {
    case IMAGE_FORMATS.png:
      return pngParts(bytes).includes('acTL');
    case IMAGE_FORMATS.webp:
      return webpParts(bytes).some(part => part === 'ANIM' || part === 'ANMF');
    default:
      return false;
  }
}

/** The names of a file's parts. A damaged file has those before the damage. */
function pngParts(bytes: Buffer): string[] {
  const parts: string[] = [];
  for (let start = 8; start + 12 <= bytes.length; start += 12 + bytes.readUInt32BE(start))
    parts.push(bytes.toString('latin1', start + 4, start + 8));
  return parts;
}

function webpParts(bytes: Buffer): string[] {
  const parts: string[] = [];
  for (let start = 12, size = 0; start + 8 <= bytes.length; start += 8 + size + (size % 2)) {
    parts.push(bytes.toString('latin1', start, start + 4));
    size = bytes.readUInt32LE(start + 4);
  }
  return parts;
}
