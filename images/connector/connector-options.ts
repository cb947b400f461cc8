import type { Invoke } from '../../contract/commands/index.ts';
import type { Desktop } from '../../platform/desktop/index.ts';
import type { KnownDigests } from '../../platform/digest.ts';
import type { ImageChannels, ImagePlace } from '../channels/index.ts';
import type { Draw } from '../local/drawn-image.ts';
import type { ImageProduction } from '../providers/multi-link-image-provider/order-types.ts';
import type { RightsRegistry } from './rights-binding.ts';
import type { ImagePlans } from './stored-plans.ts';

/** What the connector needs of the program. */
export interface ConnectorOptions extends ImagePlace, SellerDialogs {
  version: string;
  channels: Pick<ImageChannels, 'list'>;
  /** Orders single images. It pays each request once, whatever breaks on the way. */
  provider: ImageProduction;
  service: ListingJobs;
  /** Where the files of a product's order lie. */
  folderOf(job_id: string, request_id: string): string;
  /** Whether the product has finished main images that were made with one click and aren't in its listing. */
  hasOtherMainImages(job_id: string): Promise<boolean>;
  invoke: Invoke;
  draw: Draw;
  /** No image is really made, and nothing is paid. */
  simulated?: boolean;
}

/** They ask the seller in windows that no page can reach. */
export type SellerDialogs = Pick<Desktop, 'ask' | 'chooseFiles' | 'chooseSaveTarget'>;

/** The products, as their local API offers them. */
export interface ListingJobs {
  route(method: string, path: string, body?: object): Promise<unknown>;
}

/** The same with what all parts of the connector share. */
export interface Connector extends ConnectorOptions {
  plans: ImagePlans;
  registry: RightsRegistry;
  /** The digests of photos and images that were read since the start. */
  known: KnownDigests;
  /** Whether plans have to stop, because the program ends or is updated. */
  isClosing(): boolean;
}

/** Whether a plan has to stop after what is under way: the seller wants a pause, or the program ends. */
export function isStopping(id: string, { plans, isClosing }: Connector): boolean {
  return isClosing() || plans.read(id).pause_requested === true;
}
