import { type ChildProcess, fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Invoke } from '../../contract/commands/index.ts';
import type { Question } from '../../platform/desktop/index.ts';
import { connect } from './local-client.ts';
import type { OpenProgram } from './program.ts';
import { sidecarProcess } from './sidecar-process.ts';

const RUN = fileURLToPath(new URL('./run-program.ts', import.meta.url));
const SERVE = fileURLToPath(new URL('./serve-program.ts', import.meta.url));
const SERVE_WINDOWLESS = fileURLToPath(new URL('./serve-windowless.ts', import.meta.url));
const HAS_GROUPS = process.platform !== 'win32';

/** Closes the program and goes on with its project in a process of its own, which a test can kill at any moment. */
export async function continueElsewhere(program: OpenProgram) {
  program.close();
  await program.ended;
  const { root } = program;
  // Otherwise the client would try the address of the program that has ended.
  rmSync(join(root, 'runtime/local-api/connection.json'));
  const running = spawn(process.execPath, [RUN, root], { detached: true, stdio: 'ignore' });
  return {
    send: await connect(root),
    kill: () => killGroup(running),
  };
}

/** The program in a process of its own. A command fails when the program ends before it has answered. */
export interface SeparateProgram {
  invoke: Invoke;
  /** Ends the program with its sidecar and its browser at once, as a power failure would. */
  kill(): Promise<void>;
  killSidecar(): void;
}

export function openSeparately(root: string, environment: NodeJS.ProcessEnv): Promise<SeparateProgram> {
  return serveFrom(SERVE, root, environment);
}

/** The host and its sidecar alone. `answer` chooses a button of each question. */
export function openWindowlessSeparately(
  root: string,
  answer: (question: Question) => Promise<number>,
): Promise<SeparateProgram> {
  return serveFrom(SERVE_WINDOWLESS, root, {}, answer);
}

interface Message {
  id: number;
  result: never;
  error?: string;
  question?: Question;
}

async function serveFrom(
  script: string,
  root: string,
  environment: NodeJS.ProcessEnv,
  answer?: (question: Question) => Promise<number>,
): Promise<SeparateProgram> {
  const running = fork(script, [root], { detached: HAS_GROUPS, env: { ...process.env, ...environment } });
  const unanswered = new Map<number, PromiseWithResolvers<never>>();
  running.on('message', async ({ id, result, error, question }: Message) => {
    if (question) running.send({ answer: await answer?.(question) });
    else if (error === undefined) unanswered.get(id)?.resolve(result);
    else unanswered.get(id)?.reject(new Error(error));
  });
  running.on('exit', () => {
    for (const { reject } of unanswered.values()) reject(new Error('The program has ended'));
  });
  await once(running, 'message');
  return {
    invoke(type, payload?: object) {
      const id = unanswered.size;
      const answer = Promise.withResolvers<never>();
      unanswered.set(id, answer);
      running.send({ id, type, payload });
      return answer.promise;
    },
    kill: () => killGroup(running),
    killSidecar: () => void process.kill(sidecarProcess(running.pid), 'SIGKILL'),
  };
}

async function killGroup(running: ChildProcess): Promise<void> {
  const ended = once(running, 'exit');
  // Elsewhere, the sidecar ends as soon as nobody can speak to it any more.
  if (HAS_GROUPS) process.kill(-Number(running.pid), 'SIGKILL');
  else running.kill('SIGKILL');
  await ended;
}
