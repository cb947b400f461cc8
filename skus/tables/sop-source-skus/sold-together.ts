/*
 * Compares SPUs in two ways: some columns must not differ, and others must not hold words from
 * both sides of a pair. Each finding becomes a message for the list of conflicts.
 */
import { isGiven } from '../../../contract/payload.ts';
import type { SourceSpu } from '../../../contract/skus/source-tables.ts';

/** What all SPUs of one product must have in common. */
const COMMON = ['category', 'category1', 'category2', 'category3', 'brand', 'material', 'qualification'];

const KINDS = ['product_kind', 'trade_kind', 'condition'];
const NEVER_TOGETHER: [RegExp, RegExp][] = [
  [/主商品|主体|main/i, /配件|accessory/i],
  [/整套|set/i, /单件|single/i],
  [/常规|regular/i, /样品|瑕疵|二手|模型|sample|defective|used|model/i],
];

/** Why the SPUs can't be sold as one product. */
export function productConflicts(spus: SourceSpu[], isReviewed: boolean): string[] {
  // SPUs without a value are left out: 'A' and nothing agree, 'A' and 'B' don't.
  const different = COMMON.filter(
    name =>
      new Set(
        spus
          .map(spu => spu[name])
          .filter(isGiven)
          .map(value => JSON.stringify(value)),
      ).size > 1,
  );
  const mixed = KINDS.filter(name => {
    const values = spus.map(spu => String(spu[name] ?? ''));
    // The words may stand anywhere in a value, and one value that fits both sides is enough.
    return NEVER_TOGETHER.some(kinds => kinds.every(kind => values.some(value => kind.test(value))));
  });
  return [
    ...different.map(name => `不同SPU的${name}不一致，不能合并为同一商品`),
    ...(spus.length > 1 && !isReviewed ? ['多SPU需核对同一商品的材质、类目、资质及图片覆盖范围'] : []),
    ...mixed.map(name => `来源明确包含不允许混售的${name}，请拆成不同商品`),
  ];
}
