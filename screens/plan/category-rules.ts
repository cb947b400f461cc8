import { useEffect, useSyncExternalStore } from 'react';
import type { AttributeSchema } from '../../contract/listings/category-rules.ts';
import { categoryNames, type DraftForm } from '../../contract/listings/drafts.ts';
import { builderFieldIssues } from '../../contract/readiness/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { followedState } from '../kit/followed-state.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';

interface CategoryRules {
  /** The product that is open, and its category. */
  scope: string;
  schema?: AttributeSchema;
}

const rules = followedState<CategoryRules>({ scope: '' });
/** The reads that haven't ended. Whoever asks the same meanwhile gets their answer. */
const reads = new Map<string, Promise<AttributeSchema>>();

/** Reads what the marketplace asks about the products of a category. It tells the pages, too. */
export function readCategoryRules(id: string, categories: string[]): Promise<AttributeSchema> {
  const scope = scopeOf(id, categories);
  const request = { categories, product_plan: true, read_platform: false };
  const read =
    reads.get(scope) ??
    invokeInBackground('builder.category_attributes', request, READ_LIMIT)
      .then(schema => {
        rules.change({ scope, schema });
        return schema;
      })
      .finally(() => reads.delete(scope));
  reads.set(scope, read);
  return read;
}

/** Reads them for the product that is opened, and draws the page again when they are known. */
export function useCategoryRules(id: string, form: DraftForm = {}): void {
  const categories = categoryNames(form);
  useEffect(() => {
    // Without an answer, the listing's own page asks for what is missing.
    if (categories.every(Boolean)) readCategoryRules(id, categories).catch(() => {});
  }, [scopeOf(id, categories)]);
  useSyncExternalStore(rules.subscribe, rules.state);
}

/** The attributes that the product's category demands and that are empty. None, as long as its rules aren't known. */
export function missingAttributes(id: string, form: DraftForm): string[] {
  const { scope, schema } = rules.state();
  if (scope !== scopeOf(id, categoryNames(form))) return [];
  const { issues } = builderFieldIssues({ form, source_category: null }, schema);
  return issues.flatMap(({ kind, attribute }) => (kind === '缺失' && attribute ? [attribute] : []));
}

function scopeOf(id: string, categories: string[]): string {
  return JSON.stringify([id, ...categories]);
}
