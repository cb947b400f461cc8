import { usableForm } from '../../contract/draft-form.ts';
import { type DraftSku, emptySku } from '../../contract/drafts.ts';
import type { DeletedSku, ProductFact, RemovedSku } from '../../contract/preparation.ts';
import { refuse } from '../../platform/refusal.ts';
import { skuFactField } from '../sources/sku-fact-ids.ts';
import { isGiven, type SkuOfSource } from '../sources/source-rows.ts';
import type { Preparation } from './record.ts';
import type { Work } from './work.ts';

const CONTENT = ['code', 'value1', 'value2', 'image', 'price', 'source_sku_code'];

/** A product's SKUs before and after a change. */
interface SkuChange {
  before: readonly DraftSku[];
  after: readonly DraftSku[];
  /** Those that the client names as removed, as it last had them. */
  named?: readonly RemovedSku[];
  /** The facts before the change. */
  facts: readonly ProductFact[];
}

/** The SKUs that a change removes. Those without any content aren't worth keeping, unless the seller has named them. */
export function removedSkus({ before, after, named = [], facts }: SkuChange): DeletedSku[] {
  const present = new Set(after.map(({ id }) => id));
  const places = new Map(before.map(({ id }, place) => [id, place]));
  const absent = named.filter(({ id }) => !present.has(id));
  if (absent.some(({ id, draft_added }) => !places.has(id) && draft_added !== true))
    throw refuse('未保存追加SKU的删除记录无效', 400);

  const shown = usableForm({ skus: absent as DraftSku[] }).skus ?? [];
  const rows = new Map(before.filter(({ id }) => !present.has(id)).map(sku => [sku.id, sku]));
  for (const row of shown) rows.set(row.id, { ...emptySku(row.id), ...rows.get(row.id), ...row });

  const deleted_at = new Date().toISOString();
  const ids = new Set(shown.map(({ id }) => id));
  return [...rows.values()]
    .filter(row => ids.has(row.id) || hasContent(row))
    .map(row => ({
      row,
      position: places.get(row.id) ?? before.length,
      facts: facts.filter(fact => isAbout(fact, row)),
      deleted_at,
    }));
}

/** Stores removed SKUs before the draft loses them. Whatever fails after that, the seller can bring them back. */
export async function keepRemovedSkus({ job, persist }: Work, removed: readonly DeletedSku[]): Promise<void> {
  if (removed.length === 0) return;
  const { preparation } = job;
  const { deleted_skus = [], excluded_sku_ids = [] } = preparation;
  const kept = new Map([...deleted_skus, ...removed].map(entry => [entry.row.id, entry]));
  preparation.deleted_skus = [...kept.values()];
  preparation.excluded_sku_ids = [...new Set([...excluded_sku_ids, ...removed.map(({ row }) => row.id)])];
  await persist();
}

/** Whether the seller has removed this SKU of a source table, also when it had been bound to it by hand. */
export function isRemoved(
  { excluded_sku_ids = [], deleted_skus = [] }: Preparation,
  sku: SkuOfSource,
): boolean {
  const { id, source_url, source_sku_code } = sku;
  return (
    excluded_sku_ids.includes(id) ||
    deleted_skus.some(
      ({ row }) => row.source_sku_code === source_sku_code && (row.source_url ?? source_url) === source_url,
    )
  );
}

/** Follows the draft: a SKU that it has isn't removed, and the product has the facts of exactly these SKUs. */
export function followSkus(preparation: Preparation, skus: readonly DraftSku[]): void {
  const { deleted_skus = [], excluded_sku_ids = [], facts } = preparation;
  const codes = new Set(skus.map(sku => sku.source_sku_code));
  const { back = [], gone = [] } = Object.groupBy(deleted_skus, ({ row }) =>
    codes.has(row.source_sku_code) ? 'back' : 'gone',
  );
  preparation.facts = facts.filter(fact => !gone.some(({ row }) => isAbout(fact, row)));
  for (const fact of back.flatMap(entry => entry.facts)) {
    const isKnown = preparation.facts.some(({ id, field }) => id === fact.id || field === fact.field);
    if (!isKnown) preparation.facts.push(fact);
  }

  const present = new Set(skus.map(({ id }) => id));
  preparation.deleted_skus = deleted_skus.filter(({ row }) => !present.has(row.id));
  preparation.excluded_sku_ids = excluded_sku_ids.filter(id => !present.has(id));
}

function hasContent(sku: DraftSku): boolean {
  return CONTENT.some(key => isGiven(sku[key]));
}

function isAbout({ matrix, field }: ProductFact, { source_sku_code }: DraftSku): boolean {
  return matrix === true && field === skuFactField(source_sku_code);
}
