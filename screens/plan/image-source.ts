import type { ProductionRequest } from '../../contract/products/orders.ts';
import type { ExecutionPolicy } from '../../contract/products/plan.ts';
import { channels, type Product } from './usable-channels.ts';

/**
 * Where the images of a product's listing come from: its own photos, images that are made as the plan says, or images that
 * the seller adds to the listing by hand.
 */
export type ImageSource = 'photos' | 'made' | 'added';

/** The seller has started these products in the window. All others were started by a local program. */
const STARTED_HERE = /^product-(?:entry|plan)-/;

export function isStartedHere({ external_request_id }: Pick<Product, 'external_request_id'>): boolean {
  return STARTED_HERE.test(external_request_id);
}

/**
 * What the seller has chosen, else the usual source: photos as long as no channel can make images. Products of a local
 * program order their images, and so does one whose plan was adopted like that: a newer plan doesn't change it.
 */
export function imageSource(product: Product): ImageSource {
  const { state, adopted, proposed } = product.preparation.operation_plan ?? {};
  const shown = state === '已采用方案' ? adopted : proposed;
  const { ai_image_generation: ai, uses_photos }: ExecutionPolicy =
    shown?.execution_policy ?? adopted?.execution_policy ?? {};
  if (uses_photos !== undefined) return uses_photos ? 'photos' : 'made';
  if (ai === false) return 'added';
  if (ai || adopted || !isStartedHere(product)) return 'made';
  return channels.state().forSuites.usable?.length ? 'made' : 'photos';
}

/** The plan's policy for images from there. */
export function policyFor(source: ImageSource, policy: ExecutionPolicy): ExecutionPolicy {
  const { ai_image_generation: ai, image_profile_id, uses_photos: _, ...others } = policy;
  if (source === 'added') return { ...others, ai_image_generation: false };
  if (source === 'photos') return { ...others, ai_image_generation: false, uses_photos: true };
  return { ...others, ...(ai && { ai_image_generation: ai, image_profile_id }), uses_photos: false };
}

/** The order for the images of the adopted plan. */
export function imageOrder({ preparation }: Pick<Product, 'preparation'>): ProductionRequest | undefined {
  const { operation_plan: plan, requests = {} } = preparation;
  return requests[plan?.image_request_id ?? ''];
}
