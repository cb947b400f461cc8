import { isDeepStrictEqual } from 'node:util';
import type { ListingJob, ProductView } from '../../contract/products/listing-jobs.ts';
import { frozen } from '../../platform/frozen.ts';
import { createRecent } from '../../platform/recent.ts';
import type { ProductDraft } from './record.ts';

/** What an answer was made from. */
interface Basis {
  job: ListingJob;
  draft: ProductDraft;
  hasRules: boolean;
}

const MOST_VIEWS = 5;

/** Screens read a product every few seconds. They get the same answer again until the product or its draft has changed. */
export function createLastViews() {
  const last = createRecent<{ basis: Basis; view: ProductView }>(MOST_VIEWS);
  return async (
    job: ListingJob,
    draft: ProductDraft,
    read: () => Promise<ProductView>,
  ): Promise<ProductView> => {
    const basis = { job, draft, hasRules: hasRules(job) };
    const known = last.get(job.id);
    if (known?.basis.job === job && isDeepStrictEqual(known.basis, basis)) return known.view;
    const view = frozen(await read());
    last.set(job.id, { basis, view });
    return view;
  };
}

/** The marketplace's rules for a category are only good for some time. */
function hasRules({ preparation }: ListingJob): boolean {
  const { expires_at = 0 } = preparation?.category_rules ?? {};
  return expires_at * 1000 > Date.now();
}
