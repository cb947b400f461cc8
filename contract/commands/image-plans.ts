import { page } from './declare.ts';

/** A product's planned images, the styles of its stores, the texts for image models and the rights to use what they make. */
export const imagePlansCommands = {
  'sop.image_prompt': page.toHost(),
  'sop.preparation_image_workbench': page.toHost(),
  'sop.preparation_style_profiles': page.toHost(),
  'sop.preparation_style_profile_save': page.toHost(),
  'sop.image_license_registry': page.toHost(),
  'sop.image_license_save': page.toHost(),
};
