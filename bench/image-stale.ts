import { operate } from '../images/plans/sop-image-workbench/index.ts';
import { capture, refresh } from '../workbench/plan/p6-product-plan-dependencies.ts';
import { largeProduct } from './large-product.ts';

const ROUNDS = 15;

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
