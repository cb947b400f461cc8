import { setImmediate } from 'node:timers/promises';
import { refuse } from '../../platform/refusal.ts';

const MEGABYTE = 1024 * 1024;

/** How many bytes the services may answer with. Tests mock smaller numbers, because a real service sends them slowly. */
export const LARGEST = {
  /** A picture in Base64, and a megabyte for the rest. */
  answer: 29_010_603,
  refusal: 2 * MEGABYTE,
  picture: 20 * MEGABYTE,
  taskReply: 4 * MEGABYTE,
  reference: 15 * MEGABYTE,
};

/** The body of an answer. One with more than `limit` bytes is given up as soon as it has them. */
export async function readBody({ body }: Response, limit: number): Promise<Buffer<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of body ?? []) {
      size += chunk.length;
      if (size > limit) break;
      chunks.push(chunk);
    }
  } catch (cause) {
    throw new Error('接收图片服务的答复时连接中断，请检查网络', { cause });
  }
  if (size > limit) throw refuse('图片服务返回的内容过大，已停止接收');
  const bytes = Buffer.allocUnsafeSlow(size);
  let end = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, end);
    end += chunk.length;
    // Nothing else could run while a whole picture is copied.
    await setImmediate();
  }
  return bytes;
}
