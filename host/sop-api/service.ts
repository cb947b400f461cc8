import type { ImageChannels } from '../../images/channels/index.ts';
import type { OneclickEngine } from '../../workbench/preparation/oneclick/engine.ts';
import type { Confirm, Preparation } from '../collaborators.ts';
import type { Router } from '../router/index.ts';
import type { Jobs } from './jobs.ts';

/** What every operation on listing jobs can use. */
export interface Service {
  /** The real path of the project root, without symbolic links. */
  root: string;
  version: string;
  jobs: Jobs;
  invoke: Router['invoke'];
  confirm: Confirm;
  preparation: Preparation;
  channels: ImageChannels;
  oneclick: OneclickEngine;
}
