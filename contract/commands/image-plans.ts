import { page } from './declare.ts';

/** The planned images of a product, the image styles of the stores, and instructions for image models. */
export const imagePlansCommands = {
  'sop.preparation_image_workbench': page.toHost(),
  'sop.preparation_style_profiles': page.toHost(),
  'sop.preparation_style_profile_save': page.toHost(),
  'sop.image_prompt': page.toHost(),
};
