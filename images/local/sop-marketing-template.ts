import type { DraftSku } from '../../contract/drafts.ts';
import type { ImageFact, ImageSlot, PlanningSource } from '../../contract/image-suite.ts';
import type { T1Recipe } from '../../contract/t1-recipe.ts';

/** What a recipe is checked against. */
export interface T1Context {
  sources?: PlanningSource[];
  facts?: ImageFact[];
  skus?: DraftSku[];
}

export const SCENE = '';

export function textForT1(_recipe: T1Recipe): Pick<ImageSlot, 'copy' | 'scene' | 'fact_ids'> {
  throw new Error('not built yet');
}
export function validateT1(_slot: ImageSlot, _context: T1Context): true {
  throw new Error('not built yet');
}
