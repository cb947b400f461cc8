/*
 * Dry-runs the SKU text engine on the SKUs of a product's form. Template rows, when given, must
 * match those SKUs in number, order and values, or it throws before the engine is built. Each SKU
 * then gets sample words, and the engine previews them on clones without persisting.
 */
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import type { SkuCopyPreview } from '../../contract/skus/texts.ts';
import type { TemplateRow } from '../../contract/sourcing/preview.ts';
import { refuse } from '../../platform/refusal.ts';
import { type CopiedDraft, create as createSkuCopy } from '../../skus/texts/sop-sku-copy/index.ts';

/** Tries out whether the model's words could stand beside the texts of the SKUs, before it is paid for them. */
export function skuCopyPreflight(
  product: Pick<ProductView, 'form' | 'preparation' | 'revision'>,
  rows?: readonly TemplateRow[],
): SkuCopyPreview {
  const { skus = [] } = product.form;
  if (skus.length === 0) throw refuse('原商品方案未回读 SKU 模板，不能生成');
  if (rows && rows.length !== skus.length) throw refuse('方案里的SKU数量和货源不一致，请核对原方案');
  const wanted = skus.map(({ id, value1, value2 }, index) => {
    const row = rows?.[index];
    if (row && (row.value1 !== value1 || row.value2 !== value2))
      throw refuse(`方案里的规格“${value1}”和货源不一致，请核对原方案`);
    // The prefix adds two characters, so a value of 28 becomes 30, and one of 29 stays as it is.
    return { id, value1: value1.length + 2 <= 30 ? `精选${value1}` : value1, value2 };
  });
  const engine = createSkuCopy<CopiedDraft>({
    // A preview that tried to run a command would fail here instead of changing the plan.
    invoke: () => Promise.reject(refuse('试算不能修改方案')),
    hash: value => JSON.stringify(value),
    changed() {},
    replaces: 'words',
  });
  const { revision, preparation } = product;
  return engine.preview(
    { preparation: structuredClone(preparation) as PreparationRecord },
    { revision, form: { skus: structuredClone(skus) } },
    { rows: wanted, persist: false },
  );
}
