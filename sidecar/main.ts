import { join } from 'node:path';
import { DISK_FULL_EXIT } from '../contract/phrases.ts';
import { isDiskFull } from '../platform/failure.ts';
import { lineReader } from '../platform/lines.ts';
import { readCategories } from './categories.ts';
import { BEGINNINGS } from './commands.ts';
import { watchHost } from './protocol/host.ts';
import { requestLog } from './protocol/request-log.ts';
import { requestDesk } from './protocol/requests.ts';
import { scriptFile } from './protocol/script.ts';
import { openRecords } from './records.ts';
import type { Sidecar } from './sidecar.ts';

const { VENDARA_PROJECT_ROOT, VENDARA_CATEGORY_BUNDLE, VENDARA_HOST_PID } = process.env;

const LONGEST_REQUEST = 256 * 1024 * 1024;
const PIECE = 8 * 1024;

let begun = false;
process.on('uncaughtException', error => {
  console.error(error);
  // Once it serves, what fails unseen ends neither the other requests nor a publication.
  if (!begun) process.stderr.write('', () => process.exit(isDiskFull(error) ? DISK_FULL_EXIT : 1));
});

const root = VENDARA_PROJECT_ROOT || process.cwd();
const log = requestLog(join(root, 'runtime/logs/sidecar-requests.jsonl'));
const script = scriptFile(join(root, 'runtime/sidecar-script.json'), send);
const sidecar: Sidecar = {
  root,
  records: await openRecords(join(root, 'runtime/app.db')),
  categories: await readCategories(VENDARA_CATEGORY_BUNDLE),
  script: script.current,
  emit: event => send(JSON.stringify(event)),
};
const desk = requestDesk({ sidecar, script, log, send, end });
let replies = '';
let ended = false;

script.refresh();
for (const begin of BEGINNINGS) await begin(sidecar);
begun = true;

const input = lineReader(LONGEST_REQUEST);
process.stdin.on('data', (piece: Buffer) => serve(input.read(piece)));
process.stdin.on('end', () => {
  serve([input.rest()]);
  end(0);
});
process.stdout.on('error', () => end(0));
if (VENDARA_HOST_PID) watchHost(Number(VENDARA_HOST_PID), () => end(0));

function serve(lines: string[]): void {
  if (lines.length > 0) script.refresh();
  for (const line of lines) {
    if (ended) return;
    if (line) desk.receive(line);
  }
}

/** A thousand replies don't cost a thousand writes, and the host has the first of them to read meanwhile. */
function send(line: string): void {
  if (!replies) process.nextTick(flush);
  replies += `${line}\n`;
  if (replies.length > PIECE) flush();
}

/** Whoever has an answer finds its request in the log. */
function flush(): void {
  if (!replies) return;
  log.flush();
  process.stdout.write(replies);
  replies = '';
}

function end(exitCode: number): void {
  if (ended) return;
  ended = true;
  desk.abandon();
  flush();
  log.flush();
  process.stdout.write('', () => {
    // Not earlier: what goes on by itself may still take a step.
    sidecar.records.close();
    process.exit(exitCode);
  });
}
