import type { PlatformRules } from '../../../contract/listings/category-rules.ts';
import { categoryNames } from '../../../contract/listings/drafts.ts';
import type { FrozenCategoryRules } from '../../../contract/products/preparation.ts';
import { same } from '../../../platform/digest.ts';
import type { Preparation, ProductDraft } from '../record.ts';

/** The marketplace's rules that the product has, as long as they hold for its draft. */
export function currentRules(
  { category_rules: rules }: Preparation,
  draft: ProductDraft,
): FrozenCategoryRules | undefined {
  const isCurrent =
    rules &&
    isOfDraft(rules, draft) &&
    rules.cache_schema_version === 1 &&
    rules.rules_hash &&
    rules.expires_at * 1000 > Date.now();
  return isCurrent ? rules : undefined;
}

/** Whether rules were read from the marketplace for the draft's store and category. */
export function isOfDraft(rules: PlatformRules, { form }: ProductDraft): boolean {
  return (
    rules.store_id === form.store_id &&
    same(rules.category, categoryNames(form)) &&
    Boolean(rules.category_id) &&
    rules.category_identity_source === 'internal_catalog' &&
    rules.source === 'store_browser'
  );
}
