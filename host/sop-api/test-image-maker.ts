import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';

/**
 * A program that makes the images of a plan, and is killed on the way. Its products and its sidecar live in the process that has
 * started it. Its arguments are the project root, the plan, and steps on files or towards a service, each by a part of its
 * name. When it has taken all but the last of them, in this order, it is killed before that one.
 */
const [, , root = '', plan_id = '', ...awaited] = process.argv;

/** What the program asks of the process that has started it. */
export interface Asked {
  id: number;
  name: 'route' | 'invoke';
  parameters: unknown[];
}

export interface Answered {
  id: number;
  result?: unknown;
  error?: string;
}

const answers: PromiseWithResolvers<unknown>[] = [];
process.on('message', ({ id, result, error }: Answered) => {
  if (error === undefined) answers[id]?.resolve(result);
  else answers[id]?.reject(new Error(error));
});

function ask(name: Asked['name'], ...parameters: unknown[]): Promise<unknown> {
  const answer = Promise.withResolvers<unknown>();
  const id = answers.push(answer) - 1;
  process.send?.({ id, name, parameters } satisfies Asked);
  return answer.promise;
}

function step(name: string): void {
  const [next] = awaited;
  if (next === undefined || !name.replaceAll('\\', '/').includes(next)) return;
  awaited.shift();
  if (awaited.length === 0) process.kill(process.pid, 'SIGKILL');
}

const { open, rename } = fs;
fs.open = async (path, flags, ...more) => {
  if (flags === 'r+') step(String(path));
  return open(path, flags, ...more);
};
fs.rename = async (from, to) => {
  step(String(to));
  return rename(from, to);
};
syncBuiltinESMExports();

// Only now, so that all modules get these functions.
const { openConnector } = await import('./test-images.ts');
const suites = openConnector(root, {
  route: (...parameters) => ask('route', ...parameters),
  async invoke(type, payload) {
    step(type);
    return ask('invoke', type, payload);
  },
  ask: async () => 1,
  async request(address, options) {
    step(`${options?.method}`);
    return fetch(address, options);
  },
});
const { approval_digest } = (await suites.status({ plan_id })) as { approval_digest: string };
await suites.run({ plan_id, approval_digest });
await suites.stopped(plan_id);
process.exit();
