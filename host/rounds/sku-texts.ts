/*
 * Sorts the operations on a link's SKU texts: some go to the sidecar as they are, the public ones
 * go through `create`, and the rest are refused. A payload without an operation counts as `get`.
 */
import type { Payload } from '../../contract/commands/index.ts';
import { requiredText } from '../../contract/payload.ts';
import type { LinkState } from '../../contract/rounds/sku-texts.ts';
import { refuse } from '../../platform/refusal.ts';
import { create, type SharedSkuRound } from '../../workbench/rounds/multi-link-sku-shared.ts';
import type { Host } from '../collaborators.ts';
import { chooseConfirmationRecord } from '../sku-claims-file.ts';

const SIDECAR_OPERATIONS: readonly unknown[] = ['save_and_adopt', 'discard'];
const PUBLIC_OPERATIONS: readonly unknown[] = [
  'get',
  'draft_changed',
  'sku_copy_preview',
  'sku_copy_apply',
  'sku_copy_replace',
  'sku_copy_candidates',
  'sku_claims_import',
];

/** Reads and changes the SKU texts of a link. */
export async function shareSku(payload: Payload, host: Host): Promise<unknown> {
  const send = (message: Payload) => host.invokeSidecar('tasks.multi_link', message);
  const { action } = payload;
  const operation = payload.operation ?? 'get';
  if (SIDECAR_OPERATIONS.includes(operation)) return send(payload);
  if (!PUBLIC_OPERATIONS.includes(operation)) throw refuse('不支持的共享SKU公开操作', 400);

  const plan_id = requiredText(payload, 'plan_id');
  const link_id = requiredText(payload, 'link_id');
  // Gets its record only from the file chosen in the dialog, never from the payload.
  const trusted: NonNullable<SharedSkuRound['trusted']> = {};
  if (operation === 'sku_claims_import') {
    const chosen = await chooseConfirmationRecord(host.desktop);
    if (!chosen) return null;
    trusted.import_record = chosen.record;
  }
  const answer = create({
    // Read only when the answer asks for it, thus after the dialog has closed, so a long choice
    // doesn't leave an old revision here.
    state: () => send({ action, plan_id, link_id, operation: 'get' }) as Promise<LinkState>,
    send,
    trusted,
  });
  return answer(payload);
}
