import type { AssetCategory, Draft } from '../listings/drafts.ts';
import { rowsOf } from './draft-parts.ts';

/** What an image of a draft can be for, in the order in which the screens show it. */
export const builderImageCategories: readonly { value: AssetCategory; label: string }[] = [
  { value: 'main', label: '主图' },
  { value: 'detail', label: '详情图' },
  { value: 'sku', label: 'SKU图' },
  { value: 'qualification', label: '资质图' },
  { value: 'unused', label: '已停用' },
];

/** The ids of the images that a SKU may show. */
export function usableImages({ assets }: Pick<Draft, 'assets'>): Set<unknown> {
  return new Set(
    rowsOf(assets)
      .filter(({ category }) => category !== 'unused')
      .map(({ id }) => id),
  );
}
