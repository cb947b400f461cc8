import { promisify } from 'node:util';
import { brotliCompress, brotliCompressSync, brotliDecompressSync, constants } from 'node:zlib';
import type { Packed } from '../contract/packed.ts';

/** A good deal faster than the highest quality, and hardly larger. */
const params = { [constants.BROTLI_PARAM_QUALITY]: 5 };

const compress = promisify(brotliCompress);

/** What repeats itself a lot, such as the plan of many images, takes a tenth of its room. Equal values have equal texts. */
export function pack<Value>(value: Value): Packed<Value> {
  return brotliCompressSync(JSON.stringify(value), { params }).toString('base64');
}

export function unpack<Value>(packed: Packed<Value>): Value {
  return JSON.parse(decompress(Buffer.from(packed, 'base64')).toString());
}

/** The same for the JSON of many megabytes, as the content of a file. Everything else goes on meanwhile. */
export function compressLarge(json: string): Promise<Buffer> {
  // Parts that repeat each other are found up to 16 MB apart. Usually, it is 4 MB.
  const wide = { ...params, [constants.BROTLI_PARAM_LGWIN]: constants.BROTLI_MAX_WINDOW_BITS };
  return compress(json, { params: wide });
}

export function decompress(bytes: Buffer): Buffer {
  return brotliDecompressSync(bytes);
}
