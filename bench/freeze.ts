import { capture } from '../workbench/rounds/multi-link-freeze-source.ts';
import { testBoundProduct } from '../workbench/rounds/test-bound-product.ts';

const ROUNDS = 51;

/** The time in which a product with 100 SKUs and 100 facts is frozen for a round, in milliseconds. Meanwhile, the host waits. */
export function freezeFigure(): number {
  const { job, draft } = testBoundProduct({ skus: 100, facts: 100 });
  const times = Array.from({ length: ROUNDS }, () => {
    const began = performance.now();
    capture(job, draft);
    return performance.now() - began;
  });
  // The first one counts, too: nobody freezes a product often.
  return Math.max(...times);
}
