import type { ImageSlot } from '../../contract/image-suite.ts';
import type { T1Card, T1Recipe } from '../../contract/t1-recipe.ts';
import type { T1Context } from './sop-marketing-template.ts';

export function sceneCards(_recipe: T1Recipe): T1Card[] {
  throw new Error('not built yet');
}
export function validateSceneCards(_slot: ImageSlot, _context: T1Context): true {
  throw new Error('not built yet');
}
