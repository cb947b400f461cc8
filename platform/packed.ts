import { brotliCompressSync, brotliDecompressSync, constants } from 'node:zlib';
import type { Packed } from '../contract/packed.ts';

/** A good deal faster than the highest quality, and hardly larger. */
const params = { [constants.BROTLI_PARAM_QUALITY]: 5 };

/** What repeats itself a lot, such as the plan of many images, takes a tenth of its room. Equal values have equal texts. */
export function pack<Value>(value: Value): Packed<Value> {
  return brotliCompressSync(JSON.stringify(value), { params }).toString('base64');
}

export function unpack<Value>(packed: Packed<Value>): Value {
  return JSON.parse(brotliDecompressSync(Buffer.from(packed, 'base64')).toString());
}
