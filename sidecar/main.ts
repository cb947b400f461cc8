import { join } from 'node:path';
import { DATA_BLOCKED_EXIT, DISK_FULL_EXIT } from '../contract/recognized-messages.ts';
import { isDiskFull } from '../platform/failure.ts';
import { BlockedFileError } from '../platform/files.ts';
import { lineReader, lineWriter } from '../platform/lines.ts';
import { readCategories } from './categories.ts';
import { STARTUP_STEPS } from './commands.ts';
import { openRecords } from './database.ts';
import { watchHost } from './protocol/host.ts';
import { requestLog } from './protocol/request-log.ts';
import { requestHandler } from './protocol/requests.ts';
import { scriptFile } from './protocol/script.ts';
import type { Sidecar } from './sidecar.ts';

const { VENDARA_PROJECT_ROOT, VENDARA_CATEGORY_BUNDLE, VENDARA_HOST_PID } = process.env;

const LONGEST_REQUEST = 256 * 1024 * 1024;

// Ctrl+C in a terminal, and closing it, reach this process, too. It works on until the host ends its input.
for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {});

let started = false;
process.on('uncaughtException', error => {
  console.error(error);
  // After the start, an unexpected error must not end the other requests or a publication.
  if (!started) process.stderr.write('', () => process.exit(exitCodeFor(error)));
});

const root = VENDARA_PROJECT_ROOT || process.cwd();
const log = requestLog(join(root, 'runtime/logs/sidecar-requests.jsonl'));
const output = lineWriter(lines => {
  // The log comes first: when an answer arrives, its request is already in the log.
  log.flush();
  process.stdout.write(lines);
});
const script = scriptFile(join(root, 'runtime/sidecar-script.json'), output.add);
const sidecar: Sidecar = {
  root,
  records: await openRecords(join(root, 'runtime/app.db')),
  categories: await readCategories(VENDARA_CATEGORY_BUNDLE),
  script: script.current,
  emit: event => output.add(JSON.stringify(event)),
};
const requests = requestHandler({ sidecar, script, log, send: output.add, end });
let ended = false;

script.refresh();
for (const prepare of STARTUP_STEPS) await prepare(sidecar);
started = true;

const input = lineReader(LONGEST_REQUEST);
process.stdin.on('data', (chunk: Buffer) => serve(input.read(chunk)));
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
    if (line) requests.receive(line);
  }
}

/** The exit code tells the host the reason. */
function exitCodeFor(error: Error): number {
  if (isDiskFull(error)) return DISK_FULL_EXIT;
  return error instanceof BlockedFileError ? DATA_BLOCKED_EXIT : 1;
}

function end(exitCode: number): void {
  if (ended) return;
  ended = true;
  requests.logUnanswered();
  output.flush();
  log.flush();
  process.stdout.write('', () => {
    // Not earlier: until now, work that goes on by itself may still write records.
    sidecar.records.close();
    process.exit(exitCode);
  });
}
