/*
 * Reads the page of a comparison product and saves with the job either what was found or why it
 * failed. The request has to match the product's current revisions, and a ready result for the
 * same address is returned without another read.
 */
import { text } from '../../contract/payload.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import type { ProductReference } from '../../contract/products/marketplace-product.ts';
import type { ShownProduct } from '../../contract/products/preparation.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { platformURL } from '../../readers/product-link.ts';
import type { Workbench } from '../collaborators.ts';
import { jobId } from './index.ts';

interface Surroundings {
  jobs: Pick<Workbench['jobs'], 'open' | 'act'>;
  entry: Pick<Workbench['entry'], 'referencePreview'>;
}

/** Reads the page of a product that the seller measures the own one by. Read before, it isn't read again by itself. */
export async function readBenchmark(
  request: ShownProduct & { url: string; rerun?: boolean },
  { jobs, entry }: Surroundings,
): Promise<JobView> {
  const { revision, preparation_revision } = request;
  const rerun = request.rerun === true;
  const id = jobId(request.id);
  const product = await jobs.open(id);
  const { preparation } = product;
  // Checked before the page is read, so a stale request neither fetches nor saves. The same two
  // revisions also go with the save.
  if (product.revision !== revision || preparation?.revision !== preparation_revision)
    throw refuse('商品方案已变化，请刷新后重试');
  // Words around a link are dropped here, so the comparison below and the saved `url` use the
  // address alone.
  const url = platformURL(text(request, 'url'), true);
  const known = preparation?.benchmark_reference;
  // A failed read or another address doesn't count as known, so the page is read then even without
  // `rerun`.
  if (known?.status === 'ready' && known.url === url && !rerun) return product;

  const keep = (found: { profile: ProductReference } | { error: string }) =>
    jobs.act('benchmark_save', id, { revision, preparation_revision, url, rerun, ...found });
  const { reference } = await entry.referencePreview({ url }).catch(async error => {
    // The seller needs the reason more than the note of it.
    await keep({ error: messageOf(error) }).catch(() => {});
    throw error;
  });
  return keep({ profile: reference });
}
