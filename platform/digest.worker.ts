// Reads files in a separate thread and in pieces. Otherwise a file of a hundred megabytes would block the program.
import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { parentPort } from 'node:worker_threads';

const piece = Buffer.allocUnsafe(256 * 1024);

parentPort?.on('message', (paths: string[]) => {
  try {
    parentPort?.postMessage({ digests: paths.map(digestFile) });
  } catch (error) {
    parentPort?.postMessage({ error });
  }
});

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
