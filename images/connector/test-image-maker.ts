import { killBefore } from '../../platform/test-killed.ts';

/**
 * A program that makes the images of a plan, and is killed on the way. Its products and its sidecar live in the process that has
 * started it. Its arguments are the project root, the plan, and the steps before the last of which it is killed.
 */
const [, , root = '', plan_id = '', ...awaited] = process.argv;

/** What the program asks of the process that has started it. */
export interface Asked {
  id: number;
  name: 'route' | 'invoke' | 'draw';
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

const step = killBefore(awaited);

// Only now, so that all modules get these functions.
const { openConnector } = await import('./test-images.ts');
const suites = openConnector(root, {
  route: (...parameters) => ask('route', ...parameters),
  async invoke(type, payload) {
    step(type);
    return ask('invoke', type, payload);
  },
  ask: async () => 1,
  draw: drawing => ask('draw', drawing) as never,
  async request(address, options) {
    step(`${options?.method} ${address}`);
    return fetch(address, options);
  },
});
const { approval_digest } = (await suites.status({ plan_id })) as { approval_digest: string };
await suites.run({ plan_id, approval_digest });
await suites.stopped(plan_id);
process.exit();
