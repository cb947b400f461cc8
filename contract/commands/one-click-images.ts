import type { ConfirmedIntake, IntakeReceipt, RecognizedIntake } from '../intake.ts';
import type { JobView } from '../jobs.ts';
import type { ShownProduct } from '../preparation.ts';
import { page } from './declare.ts';

/** The ten main images that are made with one click. */
export const oneClickImagesCommands = {
  /** After a failed recognition, or one with an unknown outcome, `retry` with a new `request_id` begins another one. */
  'sop.preparation_oneclick_intake_recognize': page.toHost<
    ShownProduct & { request_id?: string; retry?: boolean },
    RecognizedIntake
  >(),
  'sop.preparation_oneclick_intake_confirm': page.toHost<
    ShownProduct & {
      source_digest: string;
      /** Of the result that the seller has seen. Another window may have a newer one since. */
      request_id: string;
      receipt?: IntakeReceipt;
      confirmed_params: ConfirmedIntake;
    },
    JobView
  >(),
  'sop.preparation_oneclick_status': page.toHost(),
  'sop.preparation_oneclick_prepare': page.toHost(),
  'sop.preparation_oneclick_confirm_copy': page.toHost(),
  'sop.preparation_oneclick_run': page.toHost(),
  'sop.preparation_oneclick_pause': page.toHost(),
  'sop.preparation_oneclick_cancel': page.toHost(),
  'sop.preparation_oneclick_select': page.toHost(),
  'sop.preparation_oneclick_redo': page.toHost(),
  'sop.preparation_oneclick_local_edit': page.toHost(),
  'sop.preparation_oneclick_select_version': page.toHost(),
  'sop.preparation_oneclick_accept': page.toHost(),
};
