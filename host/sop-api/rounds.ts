/*
 * Lets local clients act on multi-link rounds through one function. An action off the list is
 * refused, and one that can't publish goes straight on. For the others, the task is read and
 * described to the seller, then read and described again after the answer, and the request is sent
 * only if both agree. Requests for one task take turns by its id, so a second question doesn't
 * overlap the first.
 */
import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../contract/commands/index.ts';
import { rangeText } from '../../contract/money.ts';
import type { AnyAction, RoundAnswer } from '../../contract/rounds/actions.ts';
import type { PendingTask } from '../../contract/rounds/publishing.ts';
import { storeLabel } from '../../contract/stores.ts';
import { refuse } from '../../platform/refusal.ts';
import { createRepeats } from '../../platform/simultaneous-requests.ts';
import type { PendingActionConfirmation } from '../collaborators.ts';
import type { Service } from './service.ts';

/** What a local client may do with multi-link rounds. */
const ACTIONS = new Set<unknown>([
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
] satisfies (keyof AnyAction | 'v2_clone')[]);

type PendingAction = PendingActionConfirmation['action'];

/** The seller confirms these, unless such a change publishes nothing, neither now nor later. */
const CONFIRMED: readonly unknown[] = [
  'v2_pending_start',
  'v2_pending_retry',
  'v2_pending_update',
] satisfies PendingAction[];
/**
 * The mode of a task that is published at a set time.
 */
const SCHEDULED = '定时';

/**
 * Sends the requests of local clients on, as those of the window are. The seller first confirms those that publish, now or
 * later.
 */
export function createRoundAccess(service: Service): (body: Payload) => Promise<unknown> {
  const joinRepeats = createRepeats();
  const send = (payload: Payload) => service.invoke('tasks.multi_link', payload);

  return async body => {
    const { action, task_id } = body;
    if (!ACTIONS.has(action)) throw refuse('不支持的多链接操作', 400);
    if (!isConfirmed(action)) return send(body);
    if (typeof task_id !== 'string') throw refuse('缺少待发布任务编号', 400);
    // The whole body as text is the key, so two bodies count as the same request only if their
    // fields also come in the same order.
    return joinRepeats(JSON.stringify(body), () =>
      service.jobs.inTurn(task_id, () => confirmAndSend(action, task_id, body)),
    );
  };

  async function confirmAndSend(action: PendingAction, task_id: string, body: Payload): Promise<unknown> {
    const readTask = async () => (await send({ action: 'v2_pending_state', task_id })) as PendingTask;
    const shown = await readTask();
    // Such an update goes on as it came. Its revision is not compared here.
    if (!needsConfirmation(action, body, shown)) return send(body);
    // A client may leave the revision out. One that it names must match before the seller is
    // asked, so nobody confirms a request based on old data.
    if (body.revision !== undefined && body.revision !== shown.revision)
      throw refuse('待发布任务版本已变化，请重新读取');

    const question = await describe(service, action, body, shown);
    if (!(await service.confirm(question))) throw refuse('未获得本次待发布动作授权', 403);
    // The revision and the digest alone don't cover everything the seller was shown: names, prices
    // and titles come from other requests. So the whole question is built again and compared.
    // Building it can also refuse by itself, for instance when the scheduled time has passed
    // during the question.
    const current = await readTask();
    const { revision, snapshot_digest } = current;
    // More links may have failed meanwhile, and would be tried again, too.
    const isSame =
      revision === shown.revision &&
      snapshot_digest === shown.snapshot_digest &&
      isDeepStrictEqual(await describe(service, action, body, current), question);
    if (!isSame) throw refuse('待发布任务在确认时发生变化，请重新读取');
    // The revision that was just compared goes along, even when the body named none.
    return send({ ...body, revision });
  }
}

function isConfirmed(action: unknown): action is PendingAction {
  return CONFIRMED.includes(action);
}

/**
 * Changing the links of an immediate task returns false. Changing them on a scheduled one returns
 * true, and so does switching that task back to immediate, since the stored mode counts as well as
 * the new one.
 */
function needsConfirmation(action: PendingAction, body: Payload, task: PendingTask): boolean {
  // The seller has confirmed a scheduled task with all its data. So every change needs a new confirmation.
  return action !== 'v2_pending_update' || body.mode === SCHEDULED || task.mode === SCHEDULED;
}

/** Describes what the request publishes, with the words by which the seller knows it. */
async function describe(
  service: Service,
  action: PendingAction,
  body: Payload,
  task: PendingTask,
): Promise<PendingActionConfirmation> {
  const { plan_id } = task;
  const round = await service.invoke('tasks.multi_link', { action: 'v2_state', plan_id });
  const { state } = round as RoundAnswer<'v2_state'>;
  const stores = new Map((await service.invoke('stores.list')).map(store => [store.record_id, store]));
  const nameOf = (id: string) => {
    const price = rangeText(state.prices?.[id] ?? []);
    // A store without a label is shown by its id, and one without a price gets no brackets.
    return (storeLabel(stores.get(id)) || id) + (price && `（${price}）`);
  };
  const isRetry = action === 'v2_pending_retry';
  // Start and retry are described by the stored task, an update by the task with its changes.
  const changes = action === 'v2_pending_update' ? body : {};
  const placed = isRetry ? failedLinks(task, body) : chosenLinks(task, changes);
  // The changes come last, so a field that the body names wins and one that it omits keeps the
  // task's value.
  const { mode, scheduled_at } = { ...task, ...changes };
  // A retry happens at once, even for a task that was scheduled. It has no time to check or to
  // show.
  const isPlanned = mode === SCHEDULED && !isRetry;
  const time = new Date(String(scheduled_at));
  // Written as a negation because comparing an invalid date gives false. A missing time becomes
  // the text "null", then an invalid date, and is refused like a past one.
  if (isPlanned && !(time > new Date())) throw refuse('请选择将来的时间', 400);

  // Links with the same stores in the same order form one part. If l1 and l2 go to s1 and s2, and
  // l3 only to s1, there are two parts.
  const parts = Map.groupBy(placed, ({ store_ids }) => store_ids.join());
  return {
    ...{ mode: 'pending-action', action },
    product: state.product_title,
    scheduled_at: isPlanned ? time.toISOString() : null,
    parts: [...parts.values()].map(links => ({
      store_names: (links[0]?.store_ids ?? []).map(nameOf),
      links: links.map(({ link_id }) => {
        // A link that the round no longer has can't be described, so the seller is not asked about
        // it.
        const link = state.links.find(link => link.link_id === link_id);
        if (!link) throw refuse('所选链接有变化，请重新读取');
        const { display_index } = link;
        return { display_index, title: state.title.links[link_id]?.current_title ?? '' };
      }),
    })),
  };
}

/**
 * A link and the ids of the stores that it is published to.
 */
interface PlacedLink {
  link_id: string;
  store_ids: string[];
}

/** All links go to all stores. */
function chosenLinks(
  { participating_link_ids, stores }: PendingTask,
  { participating_link_ids: otherLinks, store_record_ids: otherStores }: Payload,
): PlacedLink[] {
  // An empty array counts as a choice of no links. Only a value that isn't an array falls back to
  // those of the task.
  const links = Array.isArray(otherLinks) ? otherLinks.map(String) : participating_link_ids;
  const store_ids = Array.isArray(otherStores)
    ? otherStores.map(String)
    : stores.map(({ store_record_id }) => store_record_id);
  return links.map(link_id => ({ link_id, store_ids }));
}

/** Only what has failed is tried again. */
function failedLinks({ executions }: PendingTask, { execution_id: only }: Payload): PlacedLink[] {
  // Without an execution id all failures count. With one, only that execution does, and if it
  // hasn't failed the request is refused below.
  const failed = executions.filter(
    ({ state, execution_id }) => state === 'failed' && (only === undefined || only === execution_id),
  );
  if (failed.length === 0) throw refuse('没有失败的链接可以重试');
  // Failures of l1 in s1 and s2 and of l2 in s1 become l1 with both stores and l2 with s1.
  const byLink = Map.groupBy(failed, ({ link_id }) => link_id);
  return [...byLink].map(([link_id, all]) => ({
    link_id,
    store_ids: all.map(({ store_record_id }) => store_record_id),
  }));
}
