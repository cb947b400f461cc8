// Reads files in a separate thread and in pieces. Otherwise a file of a hundred megabytes would block the program.
import { createHash } from 'node:crypto';
import { on } from 'node:events';
import { closeSync, openSync, readSync } from 'node:fs';
import { type MessagePort, parentPort } from 'node:worker_threads';
import { whenFree } from './files.ts';

const piece = Buffer.allocUnsafe(256 * 1024);
const port = parentPort as MessagePort;

// One after the other: the answers must come in the order of the requests.
for await (const [paths] of on(port, 'message')) {
  try {
    const digests: string[] = [];
    for (const path of paths) digests.push(await whenFree(path, async () => digestFile(path)));
    port.postMessage({ digests });
  } catch (error) {
    port.postMessage({ error });
  }
}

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
