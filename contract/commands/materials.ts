import type { ImportedMaterials, MaterialsImport, MaterialsList } from '../materials.ts';
import { type Nothing, page } from './declare.ts';

/** The images of the seller's products, in the size that they are needed. */
export const materialsCommands = {
  'materials.list': page.toSidecar<Nothing, MaterialsList>(),
  'materials.import': page.toSidecar<MaterialsImport, ImportedMaterials>(),
};
