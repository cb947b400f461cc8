import type { OpenProduct } from './index.ts';

/** Settles with the action, or as soon as the seller no longer waits for its work. Then its button can be used again. */
export async function untilLeft(product: OpenProduct, action: () => unknown): Promise<void> {
  const left = Promise.withResolvers<void>();
  const stop = product.subscribe(() => {
    if (product.state().work?.stop === 'left') left.resolve();
  });
  try {
    await Promise.race([action(), left.promise]);
  } finally {
    stop();
  }
}
