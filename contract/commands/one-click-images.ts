import { page } from './declare.ts';

/** The ten main images that are made with one click. */
export const oneClickImagesCommands = {
  'sop.preparation_oneclick_intake_recognize': page.toHost(),
  'sop.preparation_oneclick_intake_confirm': page.toHost(),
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
