import { setImmediate } from 'node:timers/promises';

/**
 * The body of an answer. Undefined when it has more than `limit` bytes: it is given up as soon as it has them. `progress` is
 * called whenever a part has come.
 */
export async function readLimitedBody(
  { body }: Response,
  limit: number,
  progress?: () => void,
): Promise<Buffer<ArrayBuffer> | undefined> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    progress?.();
    size += chunk.length;
    if (size > limit) return undefined;
    chunks.push(chunk);
  }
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
