import type { Payload } from '../../contract/commands/index.ts';
import type { StoreRecord } from '../../contract/stores.ts';
import { refuse } from '../../platform/refusal.ts';
import { createRepeats } from '../../platform/simultaneous-requests.ts';
import type { PendingActionConfirmation } from '../collaborators.ts';
import type { Service } from './service.ts';

/** What a local client may do with multi-link rounds. */
const ACTIONS = new Set([
  'v2_round_list',
  'v2_source',
  'v2_source_reextract',
  'v2_source_confirm',
  'v2_create',
  'v2_state',
  'v2_generate',
  'v2_title',
  'v2_sku',
  'v2_image',
  'v2_image_manual_replace',
  'v2_manual_changes',
  'v2_sku_shared',
  'v2_thumbnail',
  'v2_link_disable',
  'v2_link_restore',
  'v2_clone_editable',
  'v2_clone',
  'v2_bind',
  'v2_binding_identity',
  'v2_review',
  'v2_confirm_images',
  'v2_next_gate',
  'v2_task_list',
  'v2_task_pause',
  'v2_pending_create',
  'v2_pending_list',
  'v2_pending_state',
  'v2_pending_clone',
  'v2_pending_update',
  'v2_pending_start',
  'v2_pending_retry',
]);

const STARTING = ['v2_pending_start', 'v2_pending_retry'];
const SCHEDULED = '定时';

/** A publication that is scheduled or not started yet. */
interface PendingTask {
  task_id: string;
  snapshot_digest: string;
  participating_link_ids: string[];
  stores: { store_record_id: string }[];
  mode: string;
  scheduled_at: string | null;
  revision: number;
}

/** Sends the requests of local clients to the sidecar. The seller first confirms those that publish, now or later. */
export function createRoundAccess(service: Service): (body: Payload) => Promise<unknown> {
  const joinRepeats = createRepeats();
  const send = (payload: Payload) => service.invoke('tasks.multi_link', payload);

  return async body => {
    const { action, task_id } = body;
    if (typeof action !== 'string' || !ACTIONS.has(action)) throw refuse('不支持的多链接操作', 400);
    if (!STARTING.includes(action) && action !== 'v2_pending_update') return send(body);
    if (typeof task_id !== 'string') throw refuse('缺少待发布任务编号', 400);
    return joinRepeats(JSON.stringify(body), () =>
      service.jobs.inTurn(task_id, () => confirmAndSend(action, task_id, body)),
    );
  };

  async function confirmAndSend(action: string, task_id: string, body: Payload): Promise<unknown> {
    const readTask = async () => (await send({ action: 'v2_pending_state', task_id })) as PendingTask;
    const shown = await readTask();
    if (!needsConfirmation(action, body, shown)) return send(body);
    if (body.revision !== undefined && body.revision !== shown.revision) {
      throw refuse('待发布任务版本已变化，请重新读取');
    }
    const question = describe(action, body, shown, await service.invoke('stores.list'));
    if (!(await service.confirm(question))) throw refuse('未获得本次待发布动作授权', 403);
    const current = await readTask();
    if (stableView(current) !== stableView(shown)) throw refuse('待发布任务在确认时发生变化，请重新读取');
    return send({ ...body, revision: current.revision });
  }
}

function needsConfirmation(action: string, body: Payload, task: PendingTask): boolean {
  // The seller has confirmed a scheduled task with all its data. So every change needs a new confirmation.
  if (STARTING.includes(action) || body.mode === SCHEDULED) return true;
  return task.mode === SCHEDULED;
}

/** Describes the task as it will be after the request. */
function describe(
  action: string,
  body: Payload,
  task: PendingTask,
  known: StoreRecord[],
): PendingActionConfirmation {
  const changes = action === 'v2_pending_update' ? body : {};
  const { participating_link_ids: links, store_record_ids: stores, mode, scheduled_at } = changes;
  const store_ids = Array.isArray(stores) ? stores.map(String) : storeIds(task);
  return {
    mode: 'pending-action',
    action,
    task_id: task.task_id,
    snapshot_digest: task.snapshot_digest,
    participating_link_ids: Array.isArray(links) ? links.map(String) : task.participating_link_ids,
    store_names: store_ids.map(id => known.find(store => store.record_id === id)?.name ?? id),
    mode_value: typeof mode === 'string' ? mode : task.mode,
    scheduled_at: 'scheduled_at' in changes ? textOrNull(scheduled_at) : task.scheduled_at,
    revision: task.revision,
    execution_id: typeof body.execution_id === 'string' ? body.execution_id : undefined,
  };
}

function stableView(task: PendingTask): string {
  const { task_id, snapshot_digest, participating_link_ids, mode, scheduled_at, revision } = task;
  const stores = storeIds(task);
  return JSON.stringify({
    task_id,
    snapshot_digest,
    participating_link_ids,
    stores,
    mode,
    scheduled_at,
    revision,
  });
}

function storeIds({ stores }: PendingTask): string[] {
  return stores.map(store => store.store_record_id);
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}
