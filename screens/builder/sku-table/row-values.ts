import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import { isPrice } from '../../../contract/money.ts';
import { builderSkuIssues, type CheckIssue, type SkuIssues } from '../../../contract/readiness/index.ts';
import { SKU_FAULTS } from '../../../contract/readiness/skus.ts';
import { codedSkus } from '../../../contract/skus/codes.ts';
import { USUAL_STOCK } from '../../../contract/skus/new-sku.ts';
import { eachSku, type FormPatch } from '../draft-editor/index.ts';
import type { SkuTableItem } from './item.ts';
import { type PlannedCells, plannedCells } from './plan-columns.ts';

/** A SKU as its row shows it. */
export interface SkuRow {
  id: string;
  /** Its place in the draft, wherever its row is now. */
  number: number;
  value1: string;
  value2: string;
  price: string;
  stock: string;
  /** The id of an asset, or empty. */
  image: string;
  code: string;
  /** The code that the SKU gets when the seller enters none. */
  usualCode: string;
  issues: string;
  /** What is wrong with single fields. */
  marks: SkuIssues['marks'];
  planned?: PlannedCells;
}

export function skuRows(item: SkuTableItem, form: DraftForm, planned: boolean): SkuRow[] {
  const found = builderSkuIssues({ ...item, form });
  const coded = codedSkus({ ...item, form });
  // A planned SKU has a photo of the product, and its image later.
  const isShown = ({ message }: CheckIssue) => !planned || !message.endsWith(SKU_FAULTS.image);
  return (form.skus ?? []).map((sku, index) => ({
    id: sku.id,
    number: index + 1,
    value1: sku.value1 ?? '',
    value2: sku.value2 ?? '',
    price: isPrice(sku.price) ? sku.price.toFixed(2) : String(sku.price ?? ''),
    stock: String(sku.stock ?? USUAL_STOCK),
    image: sku.image ?? '',
    code: sku.code ?? '',
    usualCode: coded[index]?.code ?? '',
    // A message begins with the row that it is about.
    issues: (found[index]?.issues ?? [])
      .filter(isShown)
      .map(({ message }) => message.split('”：').at(-1))
      .join('；'),
    marks: found[index]?.marks ?? {},
    ...(planned && { planned: plannedCells(sku, item) }),
  }));
}

/** A patch that gives some rows new values. One that is undefined isn't sent, so the stored SKU loses it. */
export function withValues(ids: readonly string[], values: Partial<DraftSku>): FormPatch {
  return eachSku((sku): DraftSku => (ids.includes(sku.id) ? { ...sku, ...values } : sku));
}
