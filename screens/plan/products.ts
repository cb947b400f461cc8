import type { JobView } from '../../contract/products/listing-jobs.ts';
import { invokeInBackground } from '../kit/command.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';

/** The seller's products, as short rows. The jobs that other programs have made have no plan, and are none. */
export async function readProducts(): Promise<JobView[]> {
  const jobs = await invokeInBackground('sop.list', { rows: true }, READ_LIMIT);
  return jobs.filter(({ id, preparation }) => id && preparation);
}

/** What the seller calls a product. */
export function productName({ id, code, form, preparation }: JobView): string {
  return preparation?.name || form?.title || code || id;
}
