import type { DraftSku } from '../listings/drafts.ts';

/** The stock of a SKU that has none of its own. */
export const USUAL_STOCK = 5000;

export function emptySku(id: string): DraftSku {
  return { id, code: '', value1: '', value2: '', price: null, stock: USUAL_STOCK, image: '' };
}
