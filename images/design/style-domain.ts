/*
 * Picks the style domain of an image: the one its recipe names, or else the one for its kind.
 */
import type { ImageKind, ImageSlot } from '../../contract/images/planned-image.ts';
import type { StyleDomain } from '../../contract/images/source-images.ts';

const DOMAINS: Record<ImageKind, StyleDomain> = { main: 'hero', detail: 'detail', sku: 'sku' };

/** Whose style references an image follows. */
export function styleDomainOf({ kind, recipe }: ImageSlot): StyleDomain {
  return recipe?.style_domain ?? DOMAINS[kind];
}
