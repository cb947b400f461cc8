import { textDigest } from '../../platform/digest.ts';
import type { ConnectorSlot } from './plan-fields.ts';

/** In the output directory of an order: the pictures as a service gave them. */
export const ORIGINALS = 'connector-originals';

/** Where an image is delivered, below the output directory. */
export function pathOf({ id }: Pick<ConnectorSlot, 'id'>): string {
  return `connector/${fileName(id)}.png`;
}

/** The id of an image names its file. That of a SKU can come from anywhere. */
export function fileName(slot_id: string): string {
  return /^[\w-]{1,100}$/.test(slot_id) ? slot_id : textDigest(slot_id).slice(0, 40);
}
