import type { TemplateSku } from '../products/template.ts';

/** Words in which goods are counted. Sellers also write them where the unit of a size belongs, such as “米白 / 条”. */
const COUNTED_IN = /^[个只件条台支把根套块包口双瓶盒袋片张对副顶本卷桶罐箱枚朵束颗粒组床盏株]$/;

type Sized = Pick<TemplateSku, 'specification' | 'unit'>;

export type Packed = Sized & Pick<TemplateSku, 'quantity' | 'quantity_unit' | 'lid'>;

/** The size with its unit, such as "640 ML". Sellers often write the unit in both columns. */
export function sizeText(sku: Sized): string {
  const { specification, unit } = sku;
  const hasUnit = specification.toLowerCase().endsWith(unit.toLowerCase());
  return [specification, hasUnit || countsGoods(sku) ? '' : unit].filter(Boolean).join(' ');
}

function countsGoods({ specification, unit }: Sized): boolean {
  return COUNTED_IN.test(unit) && (!/\d$/.test(specification) || isSize(specification, unit));
}

/**
 * Nobody sells 1.8 pieces, and the numbers of clothes and shoes are sizes: "165-170 / 件", "藏青 39 / 双". A number can also
 * belong to a name: "苹果15" and "iPhone 15".
 */
function isSize(specification: string, unit: string): boolean {
  const isName = /(?:\p{L}|[a-z]{2} )\d+$/iu.test(specification);
  const isRange = /\d\s*[-~—～至]\s*\d+$/.test(specification);
  const isShoe = /(?<![\d.])(?:3[3-9]|4[0-8])$/.test(specification);
  return (
    isName ||
    /\d\.\d+$/.test(specification) ||
    (isRange && /[件条套双]/.test(unit)) ||
    (isShoe && unit === '双')
  );
}

/** In what the goods of a pack are counted, such as 双; empty when nobody has said it. */
export function countedIn(sku: Sized & Pick<TemplateSku, 'quantity_unit'>): string {
  return sku.quantity_unit || (countsGoods(sku) ? sku.unit : '');
}

/** How many pieces are sold together, such as "3双装 带盖". */
export function packText(sku: Packed): string {
  const { quantity, lid } = sku;
  return [quantity === null ? '' : `${quantity}${countedIn(sku)}装`, lid].filter(Boolean).join(' ');
}
