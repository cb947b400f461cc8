import type { Payload } from '../../contract/commands/index.ts';
import type { Draft } from '../../contract/drafts.ts';
import type { JobView, ListingJob } from '../../contract/jobs.ts';
import type { Router } from '../router/index.ts';
import type { Confirm } from './confirmation.ts';
import type { Jobs } from './jobs.ts';
import type { Preparation, SkuSources } from './neighbours.ts';

/** The one owner of the listing jobs. Everybody else reads and changes them through it. */
export interface ListingJobService {
  /** For what belongs to a job: its requests have a time limit. */
  invoke: Router['invoke'];
  /** The jobs' own small API, for the program's modules and for local clients alike. */
  route(method: string, path: string, body?: Payload): Promise<unknown>;
  /** Makes the job of a source, such as a manifest, and fills its materials and its draft, once. */
  prepare(source: string, filling: Filling): Promise<JobView>;
  attach(id: string, payload: Payload, files: string[]): Promise<unknown>;
  freezeSource(id: string): Promise<unknown>;
  previewSkuCopy(id: string, rules: unknown): Promise<unknown>;
  /** Operations that must come to their end before the program may. */
  openWork(): number;
}

export interface Filling {
  /** Puts the images into the job's materials folder. When it fails the folder is emptied, and it may be tried again. */
  collect(materials: string): Promise<void>;
  /** Fills the draft. When it fails nobody knows how far it came: a person has to look. */
  fill(job: ListingJob, draft: Draft): Promise<void>;
}

/** What the service's operations work with. */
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
