import type { ProductFact } from '../contract/preparation.ts';
import type { PlannedProduct } from '../images/plans/planned-product.ts';
import { operate } from '../images/plans/sop-image-workbench/index.ts';
import { testAttachment, testPlannedProduct, testSku } from '../images/plans/test-planned-product.ts';
import { capture, refresh } from '../workbench/plan/p6-product-plan-dependencies.ts';
import { freezeSources } from '../workbench/sources/sop-source-images.ts';

const ROUNDS = 15;
const ROWS = Array.from({ length: 100 }, (_, row) => row);
const FIELDS = ['特点', '用途', '材质', '尺寸', '结构', '包装清单', '品牌', '型号', '颜色', '注意事项'];

/**
 * The time in which a large product finds its outdated images, in milliseconds: 123 images, 100 facts and 100 SKUs. It does
 * this after every change, and nothing else happens meanwhile.
 */
export function imageStaleFigure(): number {
  const product = largeProduct();
  const { operation_plan } = operate(product, { operation: 'create', image_system_version: 2 }, { capture });
  const proposed = capture({ images: operation_plan.image_draft?.images }, product);
  product.preparation.operation_plan = { ...operation_plan, proposed };

  const [, changed] = product.preparation.facts ?? [];
  const times = Array.from({ length: ROUNDS }, (_, round) => {
    if (changed) changed.value = `可折叠${round}次`;
    const began = performance.now();
    refresh(product);
    return performance.now() - began;
  });
  return times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? Number.NaN;
}

function largeProduct(): PlannedProduct {
  const skus = ROWS.map(row => testSku(`s${row}`, `${row + 10}升`));
  const facts = ROWS.map((row): ProductFact => {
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
