// On a thread of its own and piece by piece: a program of a hundred megabytes would hold up the first requests.
import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';

const digest = createHash('sha256');
const piece = Buffer.allocUnsafe(256 * 1024);
const program = openSync(workerData, 'r');
let length = readSync(program, piece);
while (length > 0) {
  digest.update(piece.subarray(0, length));
  length = readSync(program, piece);
}
closeSync(program);
parentPort?.postMessage(digest.digest('hex'));
