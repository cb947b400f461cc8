import { page } from './declare.ts';

/** Image channels and the production of a planned image set. */
export const imagesCommands = {
  'sop.image_profiles': page('host'),
  'sop.image_profile_save': page('host'),
  'sop.image_connection_test': page('host'),
  'sop.image_capabilities': page('host'),
  'sop.image_license_registry': page('host'),
  'sop.image_license_save': page('host'),
  'sop.image_plan_reference_rights_confirm': page('host'),
  'sop.image_plan': page('host'),
  'sop.image_run': page('host'),
  'sop.image_status': page('host'),
  'sop.image_reference_check': page('host'),
  'sop.image_pause': page('host'),
  'sop.image_accept': page('host'),
  'sop.image_recovery_export': page('host'),
  'sop.image_recover_response': page('host'),
  'sop.image_auxiliary_label': page('host'),
  'sop.image_auxiliary_label_review': page('host'),
};
