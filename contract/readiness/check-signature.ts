import { categoryNames, type Draft } from '../listings/drafts.ts';
import type { StoreRecord } from '../stores.ts';
import type { AttributeState } from './index.ts';

/** What the marketplace's rules for a draft depend on. Rules for another scope are ignored. */
export function attributeScope({ id, form }: Pick<Draft, 'id' | 'form'>): string {
  return JSON.stringify([id, form.store_id, ...categoryNames(form)]);
}

/** Everything that the formal check reads. While it stays the same, the last result is valid. */
export function builderCheckSignature(
  { id, revision, form, assets }: Draft,
  stores: StoreRecord[],
  attributeState?: AttributeState | null,
): string {
  const { scope, schema } = attributeState ?? {};
  const attributeRules = schema?.platform_rules ? { scope, fields: schema.fields } : null;
  return JSON.stringify({ id, revision, form, assets, stores, attributeRules });
}
