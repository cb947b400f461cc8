import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../contract/commands/index.ts';
import type { AnyAction, ConfirmedAction } from '../../contract/rounds/actions.ts';
import type { PendingReview } from '../../contract/rounds/publishing.ts';
import { refuse } from '../../platform/refusal.ts';
import { createRepeats } from '../../platform/simultaneous-requests.ts';
import type { Service } from '../sop-api/service.ts';

/** What a local client may do with multi-link rounds. */
const MULTI_LINK_ACTIONS = new Set<unknown>([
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

/** The seller confirms these, but a change only when the start is planned, before or after it. */
const CONFIRMED: readonly unknown[] = [
  'v2_pending_start',
  'v2_pending_retry',
  'v2_pending_update',
] satisfies ConfirmedAction[];

/**
 * Sends the requests of local clients on, as those of the window are. The seller first confirms those that publish, now or
 * later.
 */
export function createRoundAccess(service: Service): (body: Payload) => Promise<unknown> {
  const joinRepeats = createRepeats();
  const send = (payload: Payload) => service.invoke('tasks.multi_link', payload);

  return async body => {
    const { action, task_id } = body;
    if (!MULTI_LINK_ACTIONS.has(action)) throw refuse('不支持的多链接操作', 400);
    if (!isConfirmed(action)) return send(body);
    if (typeof task_id !== 'string') throw refuse('缺少待发布任务编号', 400);
    return joinRepeats(JSON.stringify(body), () =>
      service.jobs.inTurn(task_id, () => confirmAndSend(action, body)),
    );
  };

  async function confirmAndSend(action: ConfirmedAction, body: Payload): Promise<unknown> {
    const review = async () =>
      (await send({ ...body, action: 'v2_pending_review', request: action })) as PendingReview;
    const shown = await review();
    const { needs_consent, revision, product, parts, scheduled_at } = shown;
    if (body.revision !== undefined && body.revision !== revision)
      throw refuse('待发布任务版本已变化，请重新读取');
    // Whatever the sidecar says, the other two always publish something.
    if (needs_consent || action !== 'v2_pending_update') {
      const question = { mode: 'pending-action', action, product, parts, scheduled_at } as const;
      if (!(await service.confirm(question))) throw refuse('未获得本次待发布动作授权', 403);
      // More links may have failed meanwhile, and would be tried again, too.
      if (!isDeepStrictEqual(await review(), shown)) throw refuse('待发布任务在确认时发生变化，请重新读取');
    }
    return send({ ...body, revision });
  }
}

function isConfirmed(action: unknown): action is ConfirmedAction {
  return CONFIRMED.includes(action);
}
