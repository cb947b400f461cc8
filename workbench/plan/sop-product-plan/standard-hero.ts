/*
 * Throws on every call, whatever the image, sources and SKUs are.
 */
import type { DraftSku } from '../../../contract/drafts.ts';
import type { ImageSlot, PlanningSource } from '../../../contract/image-suite.ts';

export function validateStandardHero(_image: ImageSlot, _sources: PlanningSource[], _skus: DraftSku[]): true {
  throw new Error('not built yet');
}
