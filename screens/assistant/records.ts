/*
 * Reads the tasks and the remembered products side by side, and fails as a whole when either read
 * fails. The list of products can answer that it needs a sync first; then the seller's known
 * products are sent and the list is read once more.
 */
import type { RememberedProduct } from '../../contract/assistant.ts';
import type { CommanderTask } from '../../contract/commander.ts';
import { invokeInBackground } from '../kit/command.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import { productName, readProducts } from '../plan/products.ts';

/** What the assistant remembers, beside its sessions. */
export interface AssistantRecords {
  tasks: readonly CommanderTask[];
  products: readonly RememberedProduct[];
}

/** What the seller's own program may not tell of a task. */
const UNTOLD = {
  summary: '',
  run_at: '',
  message: '',
  questions: [],
  steps: [],
  validation: { ok: true, errors: [] },
  context: { groups: {} },
} satisfies Partial<CommanderTask>;

export async function readRecords(): Promise<AssistantRecords> {
  const [tasks, products] = await Promise.all([
    invokeInBackground('commander.list', {}, READ_LIMIT),
    readRemembered(),
  ]);
  // The task is spread last, so its own fields win over the defaults. No answer at all counts as
  // no tasks.
  return { tasks: (tasks ?? []).map(task => ({ ...UNTOLD, ...task })), products };
}

async function readRemembered(): Promise<readonly RememberedProduct[]> {
  const list = () => invokeInBackground('agent.records', { action: 'list' }, READ_LIMIT);
  const { items = [], epoch, sync_required } = await list();
  // Without an epoch there is nothing to send back with the sync, so the items are taken as they
  // are.
  if (!sync_required || epoch === undefined) return items;
  // The seller had products before the assistant remembered any.
  const known = (await readProducts()).map(product => ({ id: product.id, name: productName(product) }));
  await invokeInBackground('agent.records', { action: 'sync', epoch, items: known }, READ_LIMIT);
  return (await list()).items ?? [];
}
