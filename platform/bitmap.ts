/** The pixels of a picture, row by row from the top. Each pixel is red, green, blue and, with four channels, alpha. */
export interface RawPicture {
  width: number;
  height: number;
  channels: 3 | 4;
  data: Uint8Array;
}

const HEADER_LENGTH = 14;
const UNCOMPRESSED = 0;
const MASKED = 3;

export function bitmapSize(bytes: Buffer): { width: number; height: number } {
  const width = bytes.readInt32LE(18);
  const height = Math.abs(bytes.readInt32LE(22));
  if (width < 1 || height < 1) throw new RangeError('A bitmap without pixels');
  return { width, height };
}

/** Decodes Windows bitmaps, which the image library can't read. Compressed and 16-bit ones are rare, and refused. */
export function decodeBitmap(bytes: Buffer): RawPicture {
  const { width, height } = bitmapSize(bytes);
  const topDown = bytes.readInt32LE(22) < 0;
  const bits = bytes.readUInt16LE(28);
  const order = channelOrder(bytes, bits);
  const palette = HEADER_LENGTH + bytes.readUInt32LE(14);
  const start = bytes.readUInt32LE(10);
  const rowLength = Math.ceil((bits * width) / 32) * 4;
  if (start + rowLength * height > bytes.length) throw new RangeError('A bitmap that ends too early');

  const [red = 0, green = 0, blue = 0, alpha] = order;
  const channels = alpha === undefined ? 3 : 4;
  const data = new Uint8Array(width * height * channels);
  let to = 0;
  for (let y = 0; y < height; y += 1) {
    const row = start + rowLength * (topDown ? y : height - 1 - y);
    for (let x = 0; x < width; x += 1, to += channels) {
      const from = bits > 8 ? row + x * (bits >> 3) : palette + 4 * paletteIndex(bytes, row, x, bits);
      data[to] = bytes[from + red] ?? 0;
      data[to + 1] = bytes[from + green] ?? 0;
      data[to + 2] = bytes[from + blue] ?? 0;
      if (alpha !== undefined) data[to + 3] = bytes[from + alpha] ?? 0;
    }
  }
  return { width, height, channels, data };
}

/** The positions of red, green, blue and alpha in the bytes of a pixel or of a palette entry. */
function channelOrder(bytes: Buffer, bits: number): number[] {
  const compression = bytes.readUInt32LE(30);
  if (compression === UNCOMPRESSED && [1, 4, 8, 24, 32].includes(bits)) return [2, 1, 0];
  if (compression !== MASKED || bits !== 32) throw new TypeError('A kind of bitmap that is not supported');

  const hasAlpha = bytes.readUInt32LE(14) >= 56 && bytes.readUInt32LE(66) !== 0;
  const masks = [54, 58, 62, ...(hasAlpha ? [66] : [])].map(offset => bytes.readUInt32LE(offset));
  return masks.map(mask => {
    const position = [0xff, 0xff00, 0xff0000, 0xff000000].indexOf(mask);
    if (position < 0) throw new TypeError('A kind of bitmap that is not supported');
    return position;
  });
}

function paletteIndex(bytes: Buffer, row: number, x: number, bits: number): number {
  const bit = x * bits;
  return (bytes.readUInt8(row + (bit >> 3)) >> (8 - bits - (bit & 7))) & ((1 << bits) - 1);
}
