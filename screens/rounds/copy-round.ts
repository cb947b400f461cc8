import type { NewRound } from '../../contract/rounds/actions.ts';
import { sendAction } from './send-action.ts';

const COPY_LIMIT = { unanswered: '结果未知：链接可能已经复制。请再点一次，不会重复复制。' };

/** Names the next copy of a round, so that it is made only once, however often the seller has to click. */
const keys = new Map<string, string>();

/** Makes another round with the same content, which can be changed. Throws when it has failed. */
export async function copyRound(source_plan_id: string): Promise<NewRound> {
  const request_key = keys.get(source_plan_id) ?? `editable-clone-${crypto.randomUUID()}`;
  keys.set(source_plan_id, request_key);
  const copy = await sendAction('v2_clone_editable', { source_plan_id, request_key }, COPY_LIMIT);
  keys.delete(source_plan_id);
  return copy;
}
