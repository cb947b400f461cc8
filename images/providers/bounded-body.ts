import { refuse } from '../../platform/refusal.ts';

/** The body of an answer. One with more than `limit` bytes is given up as soon as it has them. */
export async function readBody({ body }: Response, limit: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > limit) throw refuse('图片服务返回的内容过大，已停止接收');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
