/*
 * Builds one planned product in memory from a single list of row numbers, so facts, SKUs and SKU
 * photos agree in count. The SKUs come first, because each photo refers to its SKU by ID.
 */
import type { ProductFact } from '../contract/products/preparation.ts';
import { freezeSources } from '../images/design/photos/sop-source-images.ts';
import type { PlannedProduct } from '../images/plans/planned-product.ts';
import { testAttachment, testPlannedProduct, testSku } from '../images/plans/test-planned-product.ts';

const ROWS = Array.from({ length: 100 }, (_, row) => row);
const FIELDS = ['特点', '用途', '材质', '尺寸', '结构', '包装清单', '品牌', '型号', '颜色', '注意事项'];

/** A product with 100 facts and 100 SKUs. It gets 123 images. */
export function largeProduct(): PlannedProduct {
  const skus = ROWS.map(row => testSku(`s${row}`, `${row + 10}升`));
  const facts = ROWS.map((row): ProductFact => {
    // Row 0 alone holds the product name. The others go round the ten fields: rows 1, 11 and 21
    // get 用途, and 特点 first comes at row 10.
    const field = row === 0 ? '商品名称' : (FIELDS[row % FIELDS.length] ?? '');
    return { id: `f${row}`, field, value: `收纳箱第${row}项`, source: '供应商说明', status: 'confirmed' };
  });
  const attachments = [
    testAttachment('front', 'product_primary'),
    ...skus.map(({ id }) => testAttachment(`photo-${id}`, 'product_front', [id])),
  ];
  const product = testPlannedProduct({ facts, attachments });
  return { ...product, form: { ...product.form, skus }, sources: freezeSources(attachments) };
}
