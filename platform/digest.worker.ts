// Reads files in a separate thread. Otherwise a file of a hundred megabytes would block the program.
import { createHash, hash } from 'node:crypto';
import { closeSync, openSync, readFileSync, readSync } from 'node:fs';
import { type MessagePort, parentPort } from 'node:worker_threads';
import type { FileRequest } from './digest.ts';

const piece = Buffer.allocUnsafe(256 * 1024);
const port = parentPort as MessagePort;

// One after the other: the answers must come in the order of the requests.
port.on('message', ({ path, sha256 }: FileRequest) => {
  try {
    const result = sha256 === undefined ? digestFile(path) : readUnchanged(path, sha256);
    port.postMessage({ result }, result instanceof Uint8Array ? [result.buffer] : []);
  } catch (error) {
    port.postMessage({ error, code: (error as NodeJS.ErrnoException).code });
  }
});

/** In pieces, because a file can be larger than the memory. */
function digestFile(path: string): string {
  const digest = createHash('sha256');
  const file = openSync(path, 'r');
  try {
    let length = readSync(file, piece);
    while (length > 0) {
      digest.update(piece.subarray(0, length));
      length = readSync(file, piece);
    }
  } finally {
    closeSync(file);
  }
  return digest.digest('hex');
}

function readUnchanged(path: string, sha256: string): Uint8Array<ArrayBuffer> | undefined {
  const read = readFileSync(path);
  if (hash('sha256', read, 'hex') !== sha256) return undefined;
  // Small files share their memory, which can't be handed over then.
  return read.byteLength === read.buffer.byteLength
    ? (read as Uint8Array<ArrayBuffer>)
    : new Uint8Array(read);
}
