import { type DraftForm, storeOffer, targetStores } from '../../contract/listings/drafts.ts';
import { isPrice, rangeText } from '../../contract/money.ts';
import { skuLabel } from '../../contract/skus/shown-name.ts';
import { type StoreRecord, shortStoreName } from '../../contract/stores.ts';
import { same } from '../kit/merge-changes.ts';
import type { DraftEditor, FormPatch } from './draft-editor/index.ts';

type Offers = NonNullable<DraftForm['store_overrides']>;
type Offer = Offers[string][string];

/** Lists the product in these stores. A store that comes back later begins with the usual prices again. */
export function inStores(ids: string[]): FormPatch {
  return ({ store_overrides = {} }): DraftForm => ({
    store_ids: ids,
    store_id: ids[0] ?? '',
    store_overrides: filled(Object.fromEntries(ids.map(id => [id, store_overrides[id]]))) ?? {},
  });
}

/** The last form that has lost prices or stocks of a single store, and the stores that it had before. */
let lastLoss: { form?: DraftForm; stores: string[] } | undefined;

/**
 * Lists the open draft in these stores. A click can drop prices of a single store: the seller can undo that, or just choose the
 * store again.
 */
export function chooseStores(editor: DraftEditor, ids: string[]): void {
  const { draft, canUndo } = editor.state();
  const form = draft?.form ?? {};
  const isTakenBack = same(lastLoss, { form, stores: ids.toSorted() });
  if (canUndo && isTakenBack) {
    editor.undo();
  } else if (Object.keys(form.store_overrides ?? {}).some(store => !ids.includes(store))) {
    editor.applyWithUndo(inStores(ids));
    lastLoss = { form: editor.state().draft?.form, stores: targetStores(form).toSorted() };
  } else {
    editor.editBuilderForm(inStores(ids));
  }
}

/** Gives a SKU a price or a stock of its own in one store. With undefined, the usual one counts there again. */
export function withStoreOffer(store: string, sku: string, change: Partial<Offer>): FormPatch {
  return ({ store_overrides = {} }): DraftForm => {
    const offer = filled({ ...store_overrides[store]?.[sku], ...change });
    const offers = filled({ ...store_overrides[store], [sku]: offer });
    return { store_overrides: filled({ ...store_overrides, [store]: offers }) ?? {} };
  };
}

/** How many SKUs have a price or a stock of their own in this store. */
export function ownOffers({ store_overrides, skus = [] }: DraftForm, store: string): number {
  const offers = store_overrides?.[store] ?? {};
  return skus.filter(({ id }) => offers[id]).length;
}

/** The lowest and the highest price that buyers pay, in whichever store; empty without any. */
export function priceRange(form: DraftForm): string {
  const { skus = [] } = form;
  const stores = targetStores(form);
  const offers = stores.flatMap(store => skus.map(sku => storeOffer(sku, form, store)));
  return rangeText((stores.length > 0 ? offers : skus).map(({ price }) => Number(price)).filter(isPrice));
}

/** The prices that differ from the usual ones, each with its store: “ST05 的“红色”是 9.90 元”. */
export function storePrices({ store_overrides = {}, skus = [] }: DraftForm, stores: StoreRecord[]): string {
  const texts = stores.flatMap(store => {
    const offers = store_overrides[store.record_id] ?? {};
    const own = skus.filter(({ id }) => isPrice(offers[id]?.price));
    const [first] = own;
    if (!first) return [];
    const which = own.length > 1 ? `有 ${own.length} 个SKU` : `的“${skuLabel(first)}”`;
    return [
      `${shortStoreName(store)} ${which}是 ${rangeText(own.map(({ id }) => Number(offers[id]?.price)))}`,
    ];
  });
  return texts.join('、');
}

/** The record without empty entries. Undefined when nothing is left. */
function filled<T>(record: Record<string, T | undefined>): Record<string, T> | undefined {
  const entries = Object.entries(record).filter((entry): entry is [string, T] => entry[1] !== undefined);
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}
