import { fork } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import type { Answered, Asked } from './test-image-maker.ts';

const MAKER = fileURLToPath(new URL('./test-image-maker.ts', import.meta.url));

interface Maker {
  root: string;
  plan_id: string;
  /** It is killed before the last of them. */
  steps: string[];
  environment: NodeJS.ProcessEnv;
  /** What it asks of this process. */
  answers: Record<Asked['name'], (...parameters: never[]) => Promise<unknown>>;
}

/** Makes the images of a plan in a process of its own, until that is killed. Returns its exit code and its signal. */
export async function makeUntilKilled({ root, plan_id, steps, environment, answers }: Maker) {
  const maker = fork(MAKER, [root, plan_id, ...steps], {
    env: { ...process.env, ...environment },
    // Pictures go through here, too.
    serialization: 'advanced',
  });
  maker.on('message', async ({ id, name, parameters }: Asked) => {
    const answer = await answers[name](...(parameters as never[])).then(
      result => ({ result }),
      error => ({ error: error.message }),
    );
    if (maker.connected) maker.send({ id, ...answer } satisfies Answered);
  });
  return once(maker, 'close');
}
