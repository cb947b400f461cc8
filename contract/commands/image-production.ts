import { page } from './declare.ts';

/** Planned images being made, checked and accepted. */
export const imageProductionCommands = {
  'sop.image_plan_reference_rights_confirm': page.toHost(),
  'sop.image_plan': page.toHost(),
  'sop.image_run': page.toHost(),
  'sop.image_status': page.toHost(),
  'sop.image_reference_check': page.toHost(),
  'sop.image_pause': page.toHost(),
  'sop.image_accept': page.toHost(),
  'sop.image_recovery_export': page.toHost(),
  'sop.image_recover_response': page.toHost(),
  'sop.image_auxiliary_label': page.toHost(),
  'sop.image_auxiliary_label_review': page.toHost(),
};
