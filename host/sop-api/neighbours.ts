import type { Payload } from '../../contract/commands/index.ts';
import type { Draft } from '../../contract/drafts.ts';
import type { ListingJob } from '../../contract/jobs.ts';

/** How the jobs meet what prepares a product. Jobs without a `preparation` never need it. */
export interface Preparation {
  /** Serves the paths below `PREPARATION_PATH` and the start of a product plan. It takes the turns of its jobs itself. */
  handle(method: string, path: string, body: Payload): Promise<unknown>;
  attach(id: string, payload: Payload, files: string[]): Promise<unknown>;
  /** Fails with everything that still keeps the product from being published. */
  gate(job: ListingJob): Promise<void>;
  view(job: ListingJob): Promise<ListingJob>;
}

/** How the jobs meet the texts of SKUs, and the frozen source that multi-link rounds are made from. */
export interface SkuSources {
  copySku(body: Payload): Promise<unknown>;
  freeze(job: ListingJob, draft: Draft): Promise<unknown>;
  previewPrefixSuffix(job: ListingJob, draft: Draft, rules: unknown): Promise<unknown>;
}

export const PREPARATION_PATH = '/api/v1/preparation-jobs';
export const PLANS_PATH = '/api/v1/product-plans';
