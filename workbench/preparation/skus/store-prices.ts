import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type { ProductDraft } from '../record.ts';
import type { Work } from '../work.ts';

/**
 * The form with SKUs that the program has priced. What a single store charges for a SKU was set beside the SKU's earlier
 * price. With a new one it could be a loss, so it doesn't stay, unless the form itself has just set it.
 */
export function withPricedSkus(
  { job, draft }: Pick<Work, 'job' | 'draft'>,
  form: ProductDraft['form'],
  skus: DraftSku[],
): ProductDraft['form'] {
  if (!form.store_overrides) return { ...form, skus };
  const { deleted_skus = [] } = job.preparation;
  const before = [...deleted_skus.map(({ row }) => row), ...draft.form.skus];
  const earlier = new Map(before.map(({ id, price }) => [id, price]));
  const repriced = new Set(skus.filter(({ id, price }) => earlier.get(id) !== price).map(({ id }) => id));
  const stores = Object.entries(form.store_overrides).map(([store, offers]) => {
    const kept = Object.entries(offers).map(([id, offer]) => {
      const { price, ...others } = offer;
      const isOutdated = repriced.has(id) && price === draft.form.store_overrides?.[store]?.[id]?.price;
      return [id, isOutdated ? others : offer] as const;
    });
    return [store, withoutEmpty(kept)] as const;
  });
  return { ...form, skus, store_overrides: withoutEmpty(stores) };
}

function withoutEmpty<T extends object>(entries: (readonly [string, T])[]): Record<string, T> {
  return Object.fromEntries(entries.filter(([, content]) => Object.keys(content).length > 0));
}
