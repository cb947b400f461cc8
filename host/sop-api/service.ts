import type { Confirm, Preparation, SkuSources } from '../collaborators.ts';
import type { Router } from '../router/index.ts';
import type { Jobs } from './jobs.ts';

/** What the operations on listing jobs work with. */
export interface Service {
  /** The project root, without links on the way. */
  root: string;
  version: string;
  jobs: Jobs;
  invoke: Router['invoke'];
  confirm: Confirm;
  preparation: Preparation;
  sources: SkuSources;
}
