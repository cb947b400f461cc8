import type { OneclickCopy, OneclickSet } from '../images/oneclick-set.ts';
import type { ProductView } from '../products/listing-jobs.ts';
import type { ConfirmedIntake, IntakeReceipt, RecognizedIntake } from '../products/photo-recognition.ts';
import type { ShownProduct } from '../products/preparation.ts';
import { page } from './declare.ts';

/** Both ids are those of the product's job. */
interface ShownSet {
  id: string;
  job_id?: string;
  set_id?: string;
}

interface SetAnswer {
  ok: true;
  set: OneclickSet;
}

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
    ProductView
  >(),
  /** With `preview_slot_id`, the answer is that image as it was made. */
  'sop.preparation_oneclick_status': page.toHost<
    ShownSet & { preview_slot_id?: string },
    { ok: true; set: OneclickSet } | { ok: true; original: { data_url: string } }
  >(),
  /** Plans the images and their texts, which takes minutes. A fresh `set_id` asks for a new set. */
  'sop.preparation_oneclick_prepare': page.toHost<
    ShownSet & { confirm_copy?: boolean; sample_requested?: boolean; budget_cny?: number },
    SetAnswer
  >(),
  'sop.preparation_oneclick_confirm_copy': page.toHost<
    ShownSet & { copy: OneclickCopy[]; confirm_copy: true },
    SetAnswer
  >(),
  /** Makes the images. The answer comes at once. */
  'sop.preparation_oneclick_run': page.toHost<
    ShownSet & {
      budget_cny?: number;
      /** Only one image, so that the seller can judge it. */
      sample_only?: boolean;
      sample_confirmed?: boolean;
      confirm_copy?: boolean;
      retry_rejected?: boolean;
      slot_id?: string;
      /** The seller gives up on calls with an unknown outcome. They may be paid twice. */
      retry_unknown_check_attempt_id?: string;
      settle_attempt_ids?: string[];
    },
    SetAnswer
  >(),
  'sop.preparation_oneclick_pause': page.toHost<ShownSet, SetAnswer>(),
  'sop.preparation_oneclick_cancel': page.toHost<ShownSet, SetAnswer>(),
  'sop.preparation_oneclick_select': page.toHost<
    ShownSet & { slot_id: string; selected: boolean },
    SetAnswer
  >(),
  'sop.preparation_oneclick_redo': page.toHost<ShownSet & { slot_id: string }, SetAnswer>(),
  'sop.preparation_oneclick_local_edit': page.toHost<
    ShownSet & {
      slot_id: string;
      instruction: string;
      /** In parts of the image, from 0 to 1. */
      region?: { x: number; y: number; width: number; height: number };
    },
    SetAnswer
  >(),
  'sop.preparation_oneclick_select_version': page.toHost<
    ShownSet & { slot_id: string; version_id: string },
    SetAnswer
  >(),
  /** Puts the selected images into the product's draft. */
  'sop.preparation_oneclick_accept': page.toHost<
    ShownSet & {
      selected_slot_ids?: string[];
      /** The seller knows that the product has changed since the images were made, and wants them all the same. */
      despite_changes?: boolean;
    },
    SetAnswer & { job: ProductView }
  >(),
};
