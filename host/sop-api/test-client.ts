import { startService } from './test-service.ts';

/**
 * A host that publishes one listing after the other, several at a time, and says what it was told, until somebody
 * kills it. Its arguments: the project root, and a name for its requests.
 */
const [, , root = '', name] = process.argv;
const { imported, route, settled } = await startService(root);

async function publish(request: string): Promise<void> {
  const { id, revision } = await imported(request);
  say({ id, state: 'editing' });
  const checked = await route('POST', `listing-jobs/${id}/check`, { revision });
  say({ id, state: 'checked' });
  await route('POST', `listing-jobs/${id}/execute`, { revision: checked.revision });
  say({ id, state: 'executing' });
  const { state } = await settled(id);
  say({ id, state });
}

function say(told: { id: string; state: string }): void {
  process.stdout.write(`${JSON.stringify(told)}\n`);
}

async function keepPublishing(lane: number): Promise<void> {
  for (let count = 1; ; count += 1) await publish(`${name}-${lane}-${count}`);
}

await Promise.all([1, 2, 3, 4].map(keepPublishing));
