import type { ImageProduction } from '../providers/multi-link-image-provider/order-types.ts';
import type { Ledger } from './ledger.ts';
import type { OneclickInput } from './product-input.ts';
import type { ImageCopy, SlotRecord } from './set-record.ts';
import type { Sets } from './sets.ts';

/** What the steps of a set share. */
export interface Engine {
  /** The project root. */
  root: string;
  /** Sends all requests that are paid. */
  production: ImageProduction;
  sets: Sets;
  ledger: Ledger;
  /** Why the texts can't stand on an image, for the seller. Empty when they can. */
  forbiddenIn(copy: ImageCopy, input: OneclickInput): string;
  /** The seller has deleted the product. Nobody would pay for more of its images. */
  isGone(job_id: string): Promise<boolean>;
  /** The images that are being made, checked or changed now. */
  making: Set<SlotRecord>;
  /** The program ends or is updated: nothing new is asked for. */
  isClosing(): boolean;
}
