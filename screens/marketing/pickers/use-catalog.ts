import type { MarketingCatalog, MarketingProduct } from '../../../contract/marketing.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { useAnswer } from '../../kit/use-answer.ts';

/** What the seller's own program may not tell of a product. */
const UNTOLD = {
  attribute: '',
  published_at: '',
  price_min: null,
  price_max: null,
  price: null,
  skus: [],
} satisfies Partial<MarketingProduct>;

/** The products that a store has. */
export function useCatalog(storeId: string) {
  return useAnswer(storeId, () => readCatalog(storeId));
}

async function readCatalog(store_id: string): Promise<MarketingCatalog> {
  const catalog: Partial<MarketingCatalog> = await invokeInBackground(
    'marketing.catalog',
    { store_id },
    READ_LIMIT,
  );
  // Their ids and prices would be wrong in this store.
  if (catalog.store_id !== store_id) throw new Error('读到的是另一家店铺的商品，请重新读取');
  const { items = [], available = false, message = '', records_read = false } = catalog;
  return {
    store_id,
    available,
    message,
    records_read,
    items: items.map(product => ({ ...UNTOLD, ...product })),
  };
}
