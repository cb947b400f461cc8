import { readLimitedBody } from '../../platform/limited-body.ts';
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
export async function readBody(response: Response, limit: number): Promise<Buffer<ArrayBuffer>> {
  const bytes = await readLimitedBody(response, limit).catch(cause => {
    throw new Error('接收图片服务的答复时连接中断，请检查网络', { cause });
  });
  if (!bytes) throw refuse('图片服务返回的内容过大，已停止接收');
  return bytes;
}
