import { page } from './declare.ts';

/** The image services that a seller may use, and a single image from one of them. */
export const imageChannelsCommands = {
  'builder.ai_image': page.toHost(),
  'sop.image_profiles': page.toHost(),
  'sop.image_profile_save': page.toHost(),
  'sop.image_connection_test': page.toHost(),
  'sop.image_capabilities': page.toHost(),
};
