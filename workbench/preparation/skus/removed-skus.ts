import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { usableForm } from '../../../contract/listings/usable-form.ts';
import { isGiven } from '../../../contract/payload.ts';
import type { DeletedSku, ProductFact, RemovedSku } from '../../../contract/products/preparation.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { refuse } from '../../../platform/refusal.ts';
import { skuFactField } from '../../../skus/tables/sku-facts.ts';
import type { SkuOfSource } from '../../../skus/tables/sku-rows.ts';
import type { Preparation, ProductDraft } from '../record.ts';
import type { Work } from '../work.ts';

const CONTENT = ['code', 'value1', 'value2', 'image', 'price', 'source_sku_code'] as const;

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

/** Stores SKUs that the seller removes, before the draft loses them. They don't come back with their source. */
export async function keepRemovedSkus(work: Work, removed: readonly DeletedSku[]): Promise<void> {
  const { preparation } = work.job;
  const ids = removed.map(({ row }) => row.id);
  preparation.excluded_sku_ids = [...new Set([...(preparation.excluded_sku_ids ?? []), ...ids])];
  await keep(work, removed);
}

/** The listing builder's page removes SKUs as well. This stores those that the product still knows from their source. */
export async function noteRemovedSkus(work: Work): Promise<void> {
  const { matrix, deleted_skus = [], facts } = work.job.preparation;
  const known = [...work.draft.form.skus, ...deleted_skus.map(({ row }) => row)];
  const before = matrix?.applied_rows ?? [];
  const after = before.filter(row => known.some(sku => sku.id === row.id || isSameSku(sku, row)));
  await keepRemovedSkus(work, removedSkus({ before, after, facts }));
}

/** Stores SKUs that another choice of the source takes out of the draft. They come back when it is chosen again. */
export async function keepReplacedSkus(work: Work, replaced: readonly DeletedSku[]): Promise<void> {
  const { preparation } = work.job;
  const { deleted_skus = [], excluded_sku_ids = [] } = preparation;
  // Since a row for the same SKU was removed, the seller has had it again.
  const earlier = deleted_skus.filter(entry => replaced.some(({ row }) => isSameSku(entry.row, row)));
  const ids = new Set(earlier.map(({ row }) => row.id));
  preparation.excluded_sku_ids = excluded_sku_ids.filter(id => !ids.has(id));
  await keep(work, replaced);
}

/** Whatever fails after this, the seller can bring the SKUs back. */
async function keep({ job, persist }: Work, gone: readonly DeletedSku[]): Promise<void> {
  if (gone.length === 0) return;
  const { preparation } = job;
  const ids = new Set(gone.map(({ row }) => row.id));
  const others = preparation.deleted_skus?.filter(({ row }) => !ids.has(row.id)) ?? [];
  preparation.deleted_skus = [...others, ...gone];
  await persist();
}

/** Whether the seller has removed this SKU of a source table, also when it had been bound to it by hand. */
export function isRemoved(
  { excluded_sku_ids = [], deleted_skus = [] }: Preparation,
  sku: SkuOfSource,
): boolean {
  // The seller may have bound a row to another SKU before removing it.
  const own = deleted_skus.find(({ row }) => row.id === sku.id && row.source_sku_code);
  const removed = deleted_skus.filter(({ row }) => isSameSku(row, sku)).map(({ row }) => row.id);
  return [...removed, ...(own ? [] : [sku.id])].some(id => excluded_sku_ids.includes(id));
}

/** The SKUs of the draft, and those that another choice of the source took out of it, as they were. */
export function knownSkus(preparation: Preparation, { form, assets }: ProductDraft): DraftSku[] {
  const images = new Set(assets.map(({ id }) => id));
  const replaced = (preparation.deleted_skus ?? [])
    .filter(({ row }) => row.source_sku_code && !form.skus.some(sku => isSameSku(sku, row)))
    .filter(({ row }) => !isRemoved(preparation, row))
    .map(
      ({ row }): DraftSku => ({
        ...withOwnCode(row, form.skus),
        image: images.has(row.image) ? row.image : '',
      }),
    );
  // Of several rows for the same SKU, the last one counts.
  const last = replaced.filter(
    (row, index) => !replaced.slice(index + 1).some(later => isSameSku(later, row)),
  );
  return [...form.skus, ...last];
}

/** A SKU that comes back to others. One of them may have got its code since; without one, it gets a new one. */
export function withOwnCode(row: DraftSku, others: readonly DraftSku[]): DraftSku {
  return others.some(({ code }) => code === row.code) ? { ...row, code: '' } : row;
}

/** Takes the advertising words off removed SKUs, as long as they are still known. */
export function dropWords({ deleted_skus = [], sku_copy }: Preparation): void {
  for (const { row } of deleted_skus) {
    const original = sku_copy?.originals[row.id];
    const applied = sku_copy?.applied.find(({ id }) => id === row.id);
    if (original && applied?.value1 === row.value1 && applied.value2 === row.value2) {
      row.value1 = original.value1;
      row.value2 = original.value2;
    }
  }
}

/** Follows the draft: a SKU that it has isn't removed, and the product has the facts of exactly these SKUs. */
export function followSkus(preparation: Preparation, skus: readonly DraftSku[]): void {
  const { deleted_skus = [], excluded_sku_ids = [], facts } = preparation;
  const codes = new Set(skus.map(sku => sku.source_sku_code));
  const back = deleted_skus.filter(({ row }) => row.source_sku_code && codes.has(row.source_sku_code));
  preparation.facts = withoutAbsent(facts, skus);
  for (const fact of back.toReversed().flatMap(entry => entry.facts)) {
    const isKnown = preparation.facts.some(({ id, field }) => id === fact.id || field === fact.field);
    if (!isKnown) preparation.facts.push(fact);
  }

  const present = new Set(skus.map(({ id }) => id));
  preparation.deleted_skus = deleted_skus.filter(({ row }) => !present.has(row.id));
  preparation.excluded_sku_ids = excluded_sku_ids.filter(id => !present.has(id));
}

/** Whether two rows are for the same SKU of a source table. */
function isSameSku(a: SkuOfSource, b: SkuOfSource): boolean {
  const isSameTable = !a.source_url || !b.source_url || a.source_url === b.source_url;
  return Boolean(a.source_sku_code) && a.source_sku_code === b.source_sku_code && isSameTable;
}

/** The facts, without those about other SKUs than these. */
export function withoutAbsent(facts: readonly ProductFact[], skus: readonly DraftSku[]): ProductFact[] {
  return facts.filter(fact => !fact.matrix || skus.some(sku => isAbout(fact, sku)));
}

function hasContent(sku: DraftSku): boolean {
  return CONTENT.some(key => isGiven(sku[key]));
}

function isAbout({ matrix, field }: ProductFact, { source_sku_code }: DraftSku): boolean {
  return matrix === true && field === skuFactField(source_sku_code);
}
