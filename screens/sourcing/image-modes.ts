import type { ImageMode } from '../../contract/sourcing/preview.ts';

/** What pictures of an offer can be used for. */
export const IMAGE_MODES: { value: ImageMode; label: string }[] = [
  { value: 'product', label: '真实产品图' },
  { value: 'reference', label: '仅作参考' },
];
