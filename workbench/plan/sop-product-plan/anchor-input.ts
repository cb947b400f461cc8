import type { Attachment } from '../../../contract/attachments.ts';
import type { ConfirmedIntake } from '../../../contract/intake.ts';

/** What a start request says about its photos. `reference_paths` has their places, in the same order. */
export interface AnchorInput {
  reference_images?: unknown;
  anchor_input?: unknown;
  images?: unknown;
  reference_paths?: string[];
  confirmed_params?: ConfirmedIntake;
}

/** One entry for each photo, as `classify` takes them. */
export function normalizeAnchorInput(_photos: Attachment[], _input: AnchorInput): Record<string, unknown>[] {
  throw new Error('not built yet');
}
