/*
 * Turns the painted parts of a finished image into receipts for its delivery. Each receipt
 * describes the picture in use, while its journal and its ledger go through all tries that led to
 * it. The parts must have their pictures by then, as the digest of each is read without a check.
 */
import { partsOf } from '../../../contract/images/painted-parts.ts';
import type { BackgroundReceipt, DeliveredAsset, ReviewEntry } from '../../../contract/products/orders.ts';
import { paintedUntilNow } from '../image-state.ts';
import type { ConnectorSlot, MadeSlot, PaintedPicture } from '../plan-fields.ts';

/** How the painted parts of an image were made and checked. Each try was paid for. */
export function partReceipts(
  slot: ConnectorSlot,
): Pick<DeliveredAsset, 'scene_card_receipts' | 'detail_visual_receipts'> {
  const receipts = (partsOf(slot) as MadeSlot[]).map(receiptOf);
  if (receipts.length === 0) return {};
  // An image has either one background or a list of scenes, so a single field is filled.
  return slot.detail_visual ? { detail_visual_receipts: receipts } : { scene_card_receipts: receipts };
}

function receiptOf(part: MadeSlot): BackgroundReceipt {
  const { id, scene_card, asset, attempt, task_id = null, provider_request_id = null, review } = part;
  // Both lists below are built from the same tries. Of three tries where one has no paid attempt,
  // the ledger has two entries, and the journal has one for each try that was checked.
  const tries = paintedUntilNow(part);
  return {
    ...(scene_card && { card_id: scene_card.recipe.card_id }),
    id,
    asset_sha: asset.sha256,
    attempt,
    task_id,
    provider_request_id,
    review,
    change_contract: part.change_contract,
    quality_retries: part.quality_retries ?? 0,
    qa_journal: tries.flatMap(journalOf),
    fee_ledger: tries.flatMap(({ attempt, asset }) =>
      attempt ? { attempt_id: attempt.id, generated_asset_sha: asset.sha256 } : [],
    ),
  } as BackgroundReceipt;
}

function journalOf({ quality_review_attempt: journal }: PaintedPicture) {
  // An empty list makes `flatMap` leave out a try without a check.
  if (!journal) return [];
  const { status, asset_sha256: output_sha256, result } = journal;
  return [{ status, output_sha256, result } as ReviewEntry];
}
