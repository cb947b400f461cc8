import type { ImageKind, ImageSlot } from '../../contract/image-suite.ts';
import type { StyleDomain } from '../../contract/source-images.ts';

const DOMAINS: Record<ImageKind, StyleDomain> = { main: 'hero', detail: 'detail', sku: 'sku' };

/** Whose style references an image follows. */
export function styleDomainOf({ kind, recipe }: ImageSlot): StyleDomain {
  return recipe?.style_domain ?? DOMAINS[kind];
}
