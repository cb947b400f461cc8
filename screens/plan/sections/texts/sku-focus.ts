import { useEffect } from 'react';
import { focusBuilderField } from '../../../builder/focus-field.ts';
import type { PlannedJob } from '../../open-product/index.ts';

/** In the session's storage, with the product's id behind it: the SKU that another page wants to show. */
const SKU_FOCUS = 'sop.sku.focus:';

/** Leads to the SKU that another page has asked for. As long as it isn't among the rows, the request stays. */
export function useSkuFocus({ id, form: { skus } }: PlannedJob): void {
  useEffect(() => {
    const wanted = sessionStorage.getItem(SKU_FOCUS + id);
    if (!wanted || !skus?.some(sku => sku.id === wanted)) return;
    sessionStorage.removeItem(SKU_FOCUS + id);
    focusBuilderField('sku', { message: '', sku_id: wanted });
  }, [id, skus]);
}

/** Has the SKU shown as soon as the table of SKUs is opened. */
export function showSku({ id }: PlannedJob, sku: string): void {
  sessionStorage.setItem(SKU_FOCUS + id, sku);
}

/** In the page's state, with the product's id behind it: the table of SKUs has all columns, and SKUs can be added. */
export function allColumnsOf({ id }: Pick<PlannedJob, 'id'>): string {
  return `all columns of SKUs ${id}`;
}
