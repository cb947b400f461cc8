import { startService } from './test-service.ts';

/**
 * A program that publishes listings until it is killed: always four at the same time. It prints each state that it was
 * told. Its arguments are the project root and a name for its requests.
 */
const [, , root = '', name] = process.argv;
const { imported, route, settled } = await startService(root);

async function publish(request: string): Promise<void> {
  const { id, revision } = await imported(request);
  print({ id, state: 'editing' });
  const checked = await route('POST', `listing-jobs/${id}/check`, { revision });
  print({ id, state: 'checked' });
  await route('POST', `listing-jobs/${id}/execute`, { revision: checked.revision });
  print({ id, state: 'executing' });
  const { state } = await settled(id);
  print({ id, state });
}

function print(told: { id: string; state: string }): void {
  process.stdout.write(`${JSON.stringify(told)}\n`);
}

async function keepPublishing(lane: number): Promise<void> {
  for (let count = 1; ; count += 1) await publish(`${name}-${lane}-${count}`);
}

await Promise.all([1, 2, 3, 4].map(keepPublishing));
