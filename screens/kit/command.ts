import type { PageCommand, PayloadArguments, PayloadOf, ResultOf } from '../../contract/commands/index.ts';
import { activeAction, attachCommand } from './actions/action-records.ts';
import { invokeBridge } from './bridge.ts';
import { type TimeLimit, withTimeLimit } from './time-limit.ts';
import { fireWindowEvent } from './window-events.ts';

const CHANGING =
  /[._](?:save|create|update|delete|remove|clear|rename|commit|import|upgrade|apply|restore|chat)(?:[._]|$)/;

/** The pages of the assistant show the progress of these commands. */
const ASSISTANT_WORK = /^(?:agent\.|commander\.|sop\.plan_start$|sop\.preparation_plan_)/;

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
 * Sends a command. Within a click, the button stays busy until the answer has come, and the banner tells how it went.
 * When the page tells that itself, it uses `invokeInBackground`.
 */
export function invokeCommand<T extends PageCommand>(
  type: T,
  ...payload: PayloadArguments<T>
): Promise<ResultOf<T>> {
  const answer = send(type, ...payload);
  const action = activeAction();
  if (!action) return answer;

  const id = (payload[0] as { id?: unknown } | undefined)?.id;
  if (type.startsWith('sop.') && id) action.target = { page: 'sop', id: String(id) };
  if (ASSISTANT_WORK.test(type)) action.assistant = true;
  attachCommand(action, answer);
  if (CANCEL_ON_NULL_TYPES.includes(type))
    answer.then(
      result => {
        if (result === null) action.cancelled = true;
      },
      () => {},
    );
  return answer;
}

/**
 * Sends a command that no button waits for. The page shows how it goes, and tells how it ended, also when no answer has
 * come in time. A step that costs money or publishes is guarded by the state of its record, never by a button.
 */
export function invokeInBackground<T extends PageCommand>(
  type: T,
  ...payloadAndLimit: [...PayloadArguments<T>, limit?: TimeLimit]
): Promise<ResultOf<T>>;
export function invokeInBackground(
  type: PageCommand,
  payload: PayloadOf<PageCommand> = {},
  limit?: TimeLimit,
): Promise<unknown> {
  return withTimeLimit(send(type, payload), limit);
}

/** A command that changes data tells the other screens so. */
function send<T extends PageCommand>(type: T, ...payload: PayloadArguments<T>): Promise<ResultOf<T>> {
  const answer = invokeBridge(type, ...payload);
  if (CHANGING.test(type))
    answer.then(
      () => fireWindowEvent('app-data-changed', type),
      () => {},
    );
  return answer;
}
