import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { SidecarEvent } from '../../contract/events.ts';
import { maskSecrets } from '../../contract/mask.ts';
import { DISK_FULL, DISK_FULL_EXIT, SIDECAR_ENDED } from '../../contract/phrases.ts';
import { lineReader } from '../../platform/lines.ts';
import { logWriter } from '../../platform/log-file.ts';
import { createDiagnostics, DLL_START_FAILURE, START_FAILURE } from '../sidecar-diagnostics.ts';
import type { Log } from '../startup-log.ts';
import type { SidecarCommand } from './command.ts';
import { createExchange, type Exchange } from './exchange.ts';

/** One run of the sidecar, from its start until its streams are closed. */
export interface Run {
  request: Exchange['request'];
  openRequests: Exchange['open'];
  /** Ends the child's input and settles when the run is over; with `force` the child is killed after 5 seconds. */
  end(options: { force: boolean }): Promise<void>;
  /** The child takes no more requests, but may still answer. */
  retired: Promise<void>;
  /** The last answer is read and the last record written. */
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
const PIECE = 8 * 1024;
const LONGEST_NOTE = 16 * 1024;
const PATIENCE_MS = 5_000;
/** A program that the child started may keep the child's streams open for ever. */
const LAST_WORDS_MS = 1_000;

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
  const retired = Promise.withResolvers<void>();
  const over = Promise.withResolvers<void>();

  const exchange = createExchange({ onEvent, send });
  const output = lineReader(LONGEST_MESSAGE);
  stdout.on('data', (chunk: Buffer) => {
    const strays = output.read(chunk).filter(line => !exchange.receive(line));
    diagnostics.recordStdout(chunk.length, strays.map(line => `${note(line)}\n`).join(''));
  });

  const errors = lineReader(LONGEST_NOTE);
  const writeError = logWriter(join(root, 'sidecar-error.log'));
  stderr.on('data', (chunk: Buffer) => {
    const lines = errors.read(chunk).map(line => `${note(line)}\n`);
    diagnostics.recordStderr(chunk.length, lines.join(''));
    writeError(lines.join(''));
  });

  for (const stream of [stdin, stdout, stderr]) {
    stream.on('error', (error: NodeJS.ErrnoException) => log(`sidecar-stream-error ${error.code}`));
  }
  child.on('error', error => log(`sidecar-error ${error.message}`));

  // A child that can't be heard or reached any more is of no use, even if it goes on.
  const giveUp = () => {
    retired.resolve();
    stdin.end();
    setTimeout(() => child.kill('SIGKILL'), PATIENCE_MS).unref();
  };
  stdin.once('error', giveUp);
  stdout.once('close', giveUp);
  child.once('exit', () => {
    retired.resolve();
    const release = setTimeout(() => [stdout, stderr].map(stream => stream.destroy()), LAST_WORDS_MS);
    child.once('close', () => clearTimeout(release));
  });

  // Only now is every answer read that the child gave before it ended.
  child.once('close', async (code, signal) => {
    if (!exchange.receive(output.rest())) diagnostics.recordStdout(0, note(output.rest()));
    if (errors.rest() !== '') {
      diagnostics.recordStderr(0, note(errors.rest()));
      writeError(`${note(errors.rest())}\n`);
    }
    exchange.abandon(exitMessage(code, signal));
    await diagnostics.exit(code, signal);
    over.resolve();
  });

  let requests = '';

  /** A thousand requests don't cost a thousand writes, and the child has the first of them to work on meanwhile. */
  function send(line: string): void {
    if (!requests) process.nextTick(flush);
    requests += line;
    if (requests.length > PIECE) flush();
  }

  function flush(): void {
    if (requests) stdin.write(requests);
    requests = '';
  }

  return {
    request: exchange.request,
    openRequests: exchange.open,
    async end({ force }) {
      retired.resolve();
      flush();
      stdin.end();
      const kill = force ? setTimeout(() => child.kill('SIGKILL'), PATIENCE_MS) : undefined;
      await over.promise;
      clearTimeout(kill);
    },
    retired: retired.promise,
    over: over.promise,
  };
}

/** Fails with the error that kept the child from starting. */
async function spawnChild({ command, args, root, env }: RunOptions): Promise<ChildProcessWithoutNullStreams> {
  const child = spawn(command, args, { cwd: root, env, windowsHide: true });
  await once(child, 'spawn');
  return child;
}

/** A line as a log may keep it. */
function note(line: string): string {
  return line.length > LONGEST_NOTE ? `${maskSecrets(line.slice(0, LONGEST_NOTE))}…` : maskSecrets(line);
}

function exitMessage(code: number | null, signal: string | null): string {
  if (code !== null && code >>> 0 === DLL_START_FAILURE) return START_FAILURE;
  if (code === DISK_FULL_EXIT) return DISK_FULL;
  return `助手${SIDECAR_ENDED}(${code === null ? `信号 ${signal}` : `代码 ${code}`})`;
}
