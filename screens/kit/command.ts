import type { PageCommand, PayloadArguments, ResultOf } from '../../contract/commands/index.ts';
import { activeAction, attachCommand } from './actions/store.ts';
import { invokeBridge } from './bridge.ts';
import { fireWindowEvent } from './window-events.ts';

const CHANGING =
  /[._](?:save|create|update|delete|remove|clear|rename|commit|import|upgrade|apply|restore|chat)(?:[._]|$)/;

/** The assistant's own screens show how these go. */
const ASSISTANT_WORK = /^(?:agent\.|commander\.|sop\.plan_start$|sop\.preparation_plan_)/;

/** The pages that send these show everything by themselves, and some are answered only after hours. */
const FOLLOWED_BY_PAGE = /^(?:runs|stores|tasks)\./;

/** These open a dialog of the host and answer null when the user closes it without choosing. */
const CANCEL_ON_NULL_TYPES: readonly PageCommand[] = [
  'sop.sample',
  'sop.import',
  'sop.product_entry',
  'sop.preparation_attach',
  'sop.preparation_sku_claims_import',
  'sop.builder_sku_copy',
  'builder.pick_folder',
  'builder.pick_images',
];

/**
 * Sends a command for the screens. It belongs to the action that is being started, if there is one, and a command
 * that changes data tells the other screens so. A failure reaches the caller as it came.
 */
export function invokeCommand<T extends PageCommand>(
  type: T,
  ...payload: PayloadArguments<T>
): Promise<ResultOf<T>> {
  const answer = invokeBridge(type, ...payload);
  const action = activeAction();
  if (action && FOLLOWED_BY_PAGE.test(type)) action.shownByPage = true;
  else if (action) {
    const id = (payload[0] as { id?: unknown } | undefined)?.id;
    if (type.startsWith('sop.') && id) action.target = { page: 'sop', id: String(id) };
    if (ASSISTANT_WORK.test(type)) action.shownByPage = true;
    attachCommand(action, answer);
    if (CANCEL_ON_NULL_TYPES.includes(type))
      answer.then(
        result => {
          if (result === null) action.cancelled = true;
        },
        () => {},
      );
  }
  if (CHANGING.test(type))
    answer.then(
      () => fireWindowEvent('app-data-changed', type),
      () => {},
    );
  return answer;
}
