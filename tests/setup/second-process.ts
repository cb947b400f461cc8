import { type ChildProcess, fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Invoke } from '../../contract/commands/index.ts';
import { connect } from './local-client.ts';
import type { OpenProgram } from './program.ts';
import { sidecarProcess } from './sidecar-process.ts';

const RUN = fileURLToPath(new URL('./run-program.ts', import.meta.url));
const SERVE = fileURLToPath(new URL('./serve-program.ts', import.meta.url));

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

export async function openSeparately(root: string, environment: NodeJS.ProcessEnv): Promise<SeparateProgram> {
  const running = fork(SERVE, [root], { detached: true, env: { ...process.env, ...environment } });
  const unanswered = new Map<number, PromiseWithResolvers<never>>();
  running.on('message', ({ id, result, error }: { id: number; result: never; error?: string }) => {
    if (error === undefined) unanswered.get(id)?.resolve(result);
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
  process.kill(-Number(running.pid), 'SIGKILL');
  await ended;
}
