import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { connect } from './local-client.ts';
import type { OpenProgram } from './program.ts';

const RUN = fileURLToPath(new URL('./run-program.ts', import.meta.url));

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
    async kill(): Promise<void> {
      const ended = once(running, 'exit');
      process.kill(-Number(running.pid), 'SIGKILL');
      await ended;
    },
  };
}
