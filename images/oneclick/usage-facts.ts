import type { ProductFact } from '../../contract/products/preparation.ts';

type Fact = Pick<ProductFact, 'field' | 'value'>;

const USAGE_FIELD = /用途|场景|使用|适用|操作/;
/** They say nothing about what a product is used on. */
const GENERIC = /^(?:固定|使用|收纳|贴合|安装|场景|家居|操作|通用)$/;

/** Whether at least one fact says what the product is used for. No picture of it in use can be planned without one. */
export function hasUsableUsageFact(facts: readonly Fact[] = []): boolean {
  return facts.some(fact => isUsageFact(fact) && namesUsage(String(fact.value ?? '').trim()));
}

export function isUsageFact({ field }: Pick<Fact, 'field'>): boolean {
  return USAGE_FIELD.test(field);
}

/** Whether a text names something that a product can be used on or for. */
export function namesUsage(text: string): boolean {
  return text.length >= 2 && !GENERIC.test(text);
}
