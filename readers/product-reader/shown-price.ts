/*
 * Turns one look at the picker into a SKU's price and picture, provided that the selected options,
 * the selection text, the loading state and the price all fit the wanted values.
 */
import { marketplacePicture } from '../../contract/images/marketplace-pictures.ts';
import type { GoodsSku } from '../../contract/products/marketplace-product.ts';
import type { PickerView } from './picker-view.ts';

export const PRICE = /^[¥￥]\s*(\d+(?:\.\d{1,2})?)$/;

export type Values = string[];

export type Sample = Pick<GoodsSku, 'groupPrice' | 'thumbUrl'>;

/** Undefined while the page doesn't clearly show this SKU with its price. */
export function sampleOf({ picker }: PickerView, values: Values): Sample | undefined {
  if (!picker) return undefined;
  const { groups, selection, price, loading, picture } = picker;
  const selected = groups.map(({ options }) => options.filter(option => option.selected));
  const isSelected = selected.every(
    (options, group) => options.length === 1 && options[0]?.value === values[group],
  );
  const says = selection.replace(/^已选[：:]?\s*/, '');
  // A range such as ¥9.9-12.04 doesn't match and gives NaN, which fails the comparison with 0
  // below, as a price of 0 does.
  const groupPrice = Number(PRICE.exec(price)?.[1]);
  if (!isSelected || says !== values.join(' ') || loading || !(groupPrice > 0)) return undefined;
  return { groupPrice, thumbUrl: marketplacePicture(picture) ?? '' };
}
