import type { ImageKind } from './planned-image.ts';

export type ImageSize = Readonly<{ width: number; height: number }>;

/** Main images and those of SKUs, in pixels. */
export const SQUARE: ImageSize = { width: 1024, height: 1024 };
export const DETAIL: ImageSize = { width: 750, height: 1000 };
/** Detail images that the newer template draws. */
export const LOW_DETAIL: ImageSize = { width: 750, height: 900 };

export function usualSize(kind: ImageKind): ImageSize {
  return kind === 'detail' ? DETAIL : SQUARE;
}
