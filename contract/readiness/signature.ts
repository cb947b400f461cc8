import type { Draft } from '../drafts.ts';
import type { StoreRecord } from '../stores.ts';
import type { AttributeState } from './index.ts';

/** What the marketplace's rules for a draft depend on. Rules that were read for another scope don't count. */
export function attributeScope({ id, form }: Pick<Draft, 'id' | 'form'>): string {
  const { store_id, category1, category2, category3 } = form;
  return JSON.stringify([id, store_id, category1 || '', category2 || '', category3 || '']);
}

/** Everything that a formal check judges. While it stays the same, so does the result. */
export function builderCheckSignature(
  { id, revision, form, assets }: Draft,
  stores: StoreRecord[],
  attributeState?: AttributeState | null,
): string {
  const { scope, schema } = attributeState ?? {};
  const attributeRules = schema?.platform_rules ? { scope, fields: schema.fields } : null;
  return JSON.stringify({ id, revision, form, assets, stores, attributeRules });
}
