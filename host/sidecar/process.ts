import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { SidecarEvent } from '../../contract/events.ts';
import { maskSecrets } from '../../contract/mask-secrets.ts';
import {
  DATA_BLOCKED,
  DATA_BLOCKED_EXIT,
  DISK_FULL,
  DISK_FULL_EXIT,
  SIDECAR_ENDED,
} from '../../contract/recognized-messages.ts';
import { lineReader, lineWriter } from '../../platform/lines.ts';
import { logWriter } from '../../platform/log-file.ts';
import type { Log } from '../startup-log.ts';
import type { SidecarCommand } from './executable.ts';
import { createRequests, type Requests } from './requests.ts';
import { createDiagnostics, DLL_START_FAILURE, START_FAILURE } from './sidecar-diagnostics.ts';

/** One process of the sidecar, from its start until its streams are closed. */
export interface Run {
  request: Requests['send'];
  openRequests: Requests['countOpen'];
  /** Ends the input and waits until the run is over. With `force`, the process is killed after 5 seconds. */
  end(options: { force: boolean }): Promise<void>;
  /** Settles when the process takes no more requests. It may still answer. */
  closing: Promise<void>;
  /** Settles when the last answer is read and the last log entry is written. */
  over: Promise<void>;
}

export interface RunOptions extends SidecarCommand {
  root: string;
  resources: string;
  env: NodeJS.ProcessEnv;
  log: Log;
  onEvent(event: SidecarEvent): void;
}

const LONGEST_MESSAGE = 256 * 1024 * 1024;
const LONGEST_LOG_LINE = 16 * 1024;
const EXIT_LIMIT_MS = 5_000;
/** A program that the sidecar has started may keep the sidecar's streams open for ever. */
const LAST_OUTPUT_LIMIT_MS = 1_000;

export async function startRun(options: RunOptions): Promise<Run> {
  const { command, root, resources, log, onEvent } = options;
  const diagnostics = createDiagnostics({
    path: command,
    cwd: root,
    resourcesPath: resources,
    log: record => log(`sidecar-diagnostic ${JSON.stringify(record)}`),
  });
  const child = await spawnChild(options).catch(async error => {
    await diagnostics.spawnError(error);
    throw Object.assign(new Error(START_FAILURE, { cause: error }), { code: error.code });
  });
  const { stdin, stdout, stderr } = child;
  const closing = Promise.withResolvers<void>();
  const over = Promise.withResolvers<void>();

  const input = lineWriter(lines => stdin.write(lines));
  const requests = createRequests({ onEvent, write: input.add });
  const output = lineReader(LONGEST_MESSAGE);
  stdout.on('data', (chunk: Buffer) => {
    const otherLines = output.read(chunk).filter(line => !requests.receive(line));
    diagnostics.recordStdout(chunk.length, otherLines.map(line => `${loggable(line)}\n`).join(''));
  });

  const errors = lineReader(LONGEST_LOG_LINE);
  const writeError = logWriter(join(root, 'sidecar-error.log'));
  stderr.on('data', (chunk: Buffer) => {
    const lines = errors.read(chunk).map(line => `${loggable(line)}\n`);
    diagnostics.recordStderr(chunk.length, lines.join(''));
    writeError(lines.join(''));
  });

  for (const stream of [stdin, stdout, stderr]) {
    stream.on('error', (error: NodeJS.ErrnoException) => log(`sidecar-stream-error ${error.code}`));
  }
  child.on('error', error => log(`sidecar-error ${error.message}`));

  // Without its input or its output the process is useless, even if it still runs.
  const stop = () => {
    closing.resolve();
    stdin.end();
    setTimeout(() => child.kill('SIGKILL'), EXIT_LIMIT_MS).unref();
  };
  stdin.once('error', stop);
  stdout.once('close', stop);
  child.once('exit', () => {
    closing.resolve();
    const timer = setTimeout(() => [stdout, stderr].map(stream => stream.destroy()), LAST_OUTPUT_LIMIT_MS);
    child.once('close', () => clearTimeout(timer));
  });

  // Not on `exit`: the last answers may still be unread then.
  child.once('close', async (code, signal) => {
    if (!requests.receive(output.rest())) diagnostics.recordStdout(0, loggable(output.rest()));
    if (errors.rest() !== '') {
      diagnostics.recordStderr(0, loggable(errors.rest()));
      writeError(`${loggable(errors.rest())}\n`);
    }
    requests.failAll(exitMessage(code, signal));
    await diagnostics.exit(code, signal);
    over.resolve();
  });

  return {
    request: requests.send,
    openRequests: requests.countOpen,
    async end({ force }) {
      closing.resolve();
      input.flush();
      stdin.end();
      const timer = force ? setTimeout(() => child.kill('SIGKILL'), EXIT_LIMIT_MS) : undefined;
      await over.promise;
      clearTimeout(timer);
    },
    closing: closing.promise,
    over: over.promise,
  };
}

/** Fails when the process can't be started. */
async function spawnChild({ command, args, root, env }: RunOptions): Promise<ChildProcessWithoutNullStreams> {
  const child = spawn(command, args, { cwd: root, env, windowsHide: true });
  await once(child, 'spawn');
  return child;
}

/** The line without secrets, and cut when it is long. */
function loggable(line: string): string {
  return line.length > LONGEST_LOG_LINE
    ? `${maskSecrets(line.slice(0, LONGEST_LOG_LINE))}…`
    : maskSecrets(line);
}

function exitMessage(code: number | null, signal: string | null): string {
  if (code !== null && code >>> 0 === DLL_START_FAILURE) return START_FAILURE;
  if (code === DISK_FULL_EXIT) return DISK_FULL;
  if (code === DATA_BLOCKED_EXIT) return DATA_BLOCKED;
  return `助手${SIDECAR_ENDED}(${code === null ? `信号 ${signal}` : `代码 ${code}`})`;
}
