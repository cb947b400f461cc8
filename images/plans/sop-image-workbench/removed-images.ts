import { hasOneclickImages } from '../../../contract/images/oneclick-adoption.ts';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { CountContract, ImageKind, ImageSlot } from '../../../contract/images/planned-image.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { PlannedProduct } from '../planned-product.ts';

/** A draft's contract without the images that the seller has removed. */
export function deliveredContract({
  count_contract: contract,
  deleted_images: removed,
}: Pick<ImageDraft, 'count_contract' | 'deleted_images'>): CountContract | undefined {
  return contract && removed.length > 0 ? contractWithout(contract, removed) : contract;
}

/** Fails when the seller has removed all images of a kind that the listing has nowhere else. */
export function requireEachKind(draft: ImageDraft, { preparation }: PlannedProduct): void {
  const { main = 1, detail = 1 } = deliveredContract(draft)?.final_delivery ?? {};
  if ((main < 1 && !hasOneclickImages(preparation)) || detail < 1)
    throw refuse('请至少保留一张主图和一张详情图，可以恢复已删除的图片');
}

/** The contract as it is when these images aren't made. */
export function contractWithout(contract: CountContract, leftOut: Pick<ImageSlot, 'kind'>[]): CountContract {
  const left = (kind: ImageKind) =>
    contract.final_delivery[kind] - leftOut.filter(image => image.kind === kind).length;
  const [main, detail, sku] = [left('main'), left('detail'), left('sku')];
  return { ...contract, final_delivery: { main, detail, sku, total: main + detail + sku } };
}
