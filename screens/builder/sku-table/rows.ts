import {
  type DraftForm,
  type DraftSku,
  isPrice,
  productCode,
  USUAL_STOCK,
} from '../../../contract/drafts.ts';
import type { SkuTexts } from '../../../contract/preparation.ts';
import { builderSkuIssues } from '../../../contract/readiness/index.ts';
import { eachSku, type FormPatch } from '../draft-editor/index.ts';
import { type PlannedCells, plannedCells } from './intake.ts';
import type { SkuTableItem, SpecField } from './item.ts';

/** A SKU as its row shows it. */
export interface SkuLine {
  id: string;
  value1: string;
  value2: string;
  price: string;
  stock: string;
  /** The id of an asset, or empty. */
  image: string;
  code: string;
  /** The code that the row gets when the seller leaves it empty. */
  usualCode: string;
  issues: string;
  planned?: PlannedCells;
}

export function skuLines(item: SkuTableItem, form: DraftForm, texts: SkuTexts, planned: boolean): SkuLine[] {
  const issues = new Map(builderSkuIssues({ ...item, form }).map(({ id, issues }) => [id, issues]));
  return (form.skus ?? []).map((sku, index) => ({
    id: sku.id,
    value1: shownText(sku, 'value1', texts),
    value2: shownText(sku, 'value2', texts),
    price: isPrice(sku.price) ? sku.price.toFixed(2) : String(sku.price ?? ''),
    stock: String(sku.stock ?? USUAL_STOCK),
    image: sku.image ?? '',
    code: sku.code ?? '',
    usualCode: `${productCode(item)}-${index + 1}`,
    // A message begins with the row that it is about.
    issues: (issues.get(sku.id) ?? []).map(({ message }) => message.split('）：').at(-1)).join('；'),
    ...(planned && { planned: plannedCells(sku, item) }),
  }));
}

function shownText(sku: DraftSku, field: SpecField, texts: SkuTexts): string {
  return texts[sku.id]?.[field] ?? sku[field] ?? '';
}

/** The texts of the SKU copy that still stand: one that the seller has typed over is gone until the copy says something else. */
export function standingTexts(copy: SkuTexts, replaced: SkuTexts): SkuTexts {
  const ids = Object.keys(copy);
  return Object.fromEntries(
    ids.map(id => {
      const texts = Object.entries(copy[id] ?? {});
      return [
        id,
        Object.fromEntries(texts.filter(([field, text]) => replaced[id]?.[field as SpecField] !== text)),
      ];
    }),
  );
}

/** The form's rows with new values for some of them. What is set to undefined leaves the row. */
export function withValues(ids: readonly string[], values: Record<string, unknown>): FormPatch {
  return eachSku(sku => {
    if (!ids.includes(sku.id)) return sku;
    const entries = Object.entries({ ...sku, ...values }).filter(([, value]) => value !== undefined);
    return Object.fromEntries(entries) as DraftSku;
  });
}
