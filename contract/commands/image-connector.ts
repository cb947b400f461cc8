import type { ProtocolCapability } from '../image-capabilities.ts';
import type { ConnectionTest, ImageChannel, ImageProfileForm } from '../image-profiles.ts';
import { type Nothing, page } from './declare.ts';

/** The seller's image services, and the planned images that they make: each is checked, and the seller accepts them. */
export const imageConnectorCommands = {
  'sop.image_profiles': page.toHost<Nothing, ImageChannel[]>(),
  'sop.image_profile_save': page.toHost<ImageProfileForm, ImageChannel[]>(),
  'sop.image_connection_test': page.toHost<{ profile_id: string }, ConnectionTest>(),
  'sop.image_capabilities': page.toHost<Nothing, ProtocolCapability[]>(),
  'sop.image_license_registry': page.toHost(),
  'sop.image_license_save': page.toHost(),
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
