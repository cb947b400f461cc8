import { page } from './declare.ts';

/** The folders with the images of the seller's products. */
export const materialsCommands = {
  'materials.list': page.toSidecar(),
  'materials.import': page.toSidecar(),
};
