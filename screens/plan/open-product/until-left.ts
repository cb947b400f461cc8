import type { OpenProduct } from './index.ts';

/** Settles with the action, or as soon as the seller no longer waits for its work. Then its button can be used again. */
export async function untilLeft(product: OpenProduct, action: () => unknown): Promise<void> {
  const left = Promise.withResolvers<void>();
  let { work } = product.state();
  const stop = product.subscribe(() => {
    const before = work;
    work = product.state().work;
    // Work that ends by itself is followed by the rest of the action.
    if (before?.stop === 'refused' && !work) left.resolve();
  });
  try {
    await Promise.race([action(), left.promise]);
  } finally {
    stop();
  }
}
