import type { ProductFact } from '../../../../contract/products/preparation.ts';

const LABELED = /(?:^|[;；\n\r])[\t ]*(用途|适用场景|使用方法)[\t ]*[:：][\t ]*([^;；\n\r]+)/g;

/** What the seller has written about the product behind a label, such as "用途：收纳衣物". */
export function extractLabeledMaterialFacts(text = ''): Omit<ProductFact, 'id'>[] {
  const entries = [...text.matchAll(LABELED)]
    .map(([, field = '', value = '']) => [field, value.trim()] as const)
    .filter(([, value]) => value);
  const distinct = new Map(entries.map(entry => [entry.join('：'), entry]));
  return [...distinct.values()].map(([field, value]) => ({
    field,
    value,
    source: '用户提供；材料标签',
    status: 'confirmed',
  }));
}
