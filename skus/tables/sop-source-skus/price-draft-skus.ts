import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import type { SkuMatrix, SkuMatrixRow } from '../../../contract/skus/skus-from-tables.ts';
import type { SkuValues } from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';
import { confirmedValues } from '../sku-rows.ts';

export const UNBOUND = '先绑定真实来源SKU';
export const OTHER_TEXTS = '售卖规格与来源不一致，先重新核对映射；不能仅改文字改变计价数量';

type PricedSku = DraftSku & Pick<SkuMatrixRow, 'pricing_errors'>;
type Texts = Pick<SkuValues, 'value1' | 'value2'>;

/** Prices the SKUs of a draft. Each gets the price of the source SKU that it is bound to, and keeps its own texts. */
export function project(matrix: SkuMatrix, form: DraftForm): PricedSku[] {
  const rows = new Map(matrix.rows.map(row => [row.source_sku_code, row]));
  const bound = new Set<string>();
  return (form.skus ?? []).map((sku): PricedSku => {
    const { source_sku_code: code } = sku;
    if (!code) return { ...sku, price: null, pricing_errors: [UNBOUND] };
    const row = rows.get(code);
    if (!row) throw refuse(`来源中已没有这个SKU，请重新核对：${code}`);
    if (bound.has(code)) throw refuse(`同一真实来源SKU重复绑定，请删除重复草稿行：${code}`);
    bound.add(code);
    return pricedSku(sku, row, matrix);
  });
}

function pricedSku(sku: DraftSku, row: SkuMatrixRow, { accepted_values = [] }: SkuMatrix): PricedSku {
  const { id, value1, value2, stock } = sku;
  // Texts that were accepted for one source SKU say nothing about another one that the row is bound to now.
  const accepted = accepted_values.find(entry =>
    entry.source_sku_code ? entry.source_sku_code === row.source_sku_code : entry.id === id,
  );
  const pricing_errors = [...row.pricing_errors];
  if (!haveSameTexts(sku, row)) {
    // A text without the source's own was taken over from the source as it was.
    if (accepted && !haveSameTexts(accepted.source_values ?? accepted, row))
      pricing_errors.push('来源规格事实已变化，保留采用文案并仅重校对应SKU');
    if (!accepted || !haveSameTexts(sku, accepted)) pricing_errors.push(OTHER_TEXTS);
  }
  const { source_pricing } = row;
  return {
    ...row,
    ...confirmedValues(sku),
    id,
    code: sku.code || row.code,
    value1,
    value2,
    stock,
    image: sku.image || '',
    source_pricing:
      pricing_errors.length > 0 ? source_pricing : { ...source_pricing, values: [value1, value2] },
    pricing_errors,
    ...(sku.draft_added === true && ({ draft_added: true } satisfies Partial<DraftSku>)),
  };
}

function haveSameTexts(a: Texts, b: Texts): boolean {
  return a.value1 === b.value1 && a.value2 === b.value2;
}
