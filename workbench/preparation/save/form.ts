/*
 * Turns the form that a client sends into one that can be stored. The SKU list is checked first,
 * then each SKU gets a stock, and the whole form is tested for unusable values. `normalizedDraft`
 * finally adds the parts that the client left out.
 */
import { MOST_SKUS } from '../../../contract/limits.ts';
import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import { unusableField } from '../../../contract/listings/usable-form.ts';
import { isGiven, isRecord } from '../../../contract/payload.ts';
import { USUAL_STOCK } from '../../../contract/skus/new-sku.ts';
import { refuse } from '../../../platform/refusal.ts';
import { normalizedDraft, type ProductDraft } from '../record.ts';

/** The form of a client. Refuses values that the program can't use. */
export function readForm(sent: unknown, draft: ProductDraft): ProductDraft['form'] {
  const skus = isRecord(sent) ? sent.skus : undefined;
  if (!Array.isArray(skus) || !skus.every(isRecord) || skus.length > MOST_SKUS)
    throw refuse(`SKU列表格式错误，或超过${MOST_SKUS}条`, 400);
  const ids = skus.map(({ id }) => id);
  if (!ids.every(id => typeof id === 'string' && id)) throw refuse('SKU身份不能为空', 400);
  // Stored SKUs are looked up by ID, so two rows with one ID would both take the stock of the same
  // SKU.
  if (new Set(ids).size < ids.length) throw refuse('SKU没有保存，请重新打开这个商品，再试一次', 400);

  const stored = new Map<unknown, DraftSku>(draft.form.skus.map(sku => [sku.id, sku]));
  const form: DraftForm = {
    ...(sent as DraftForm),
    skus: skus.map(sku => withStock(sku, stored.get(sku.id))),
  };
  const unusable = unusableField(form);
  if (unusable) throw refuse(`form.${unusable}的内容格式不正确`, 400);
  return normalizedDraft({ ...draft, form }).form;
}

function withStock(sku: Record<string, unknown>, stored?: DraftSku): DraftSku {
  // The first given value wins: sent, then stored, then usual. A sent 0 counts as given and isn't
  // replaced by a stored 80.
  const stock = [sku.stock, stored?.stock, USUAL_STOCK].find(isGiven);
  if (!Number.isSafeInteger(stock) || Number(stock) < 0) throw refuse('库存必须为非负整数', 400);
  return { ...sku, stock } as DraftSku;
}
