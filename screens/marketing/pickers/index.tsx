import type { DiscountedSku, MarketingForm, MarketingItem } from '../../../contract/marketing.ts';
import type { StoreRecord } from '../../../contract/stores.ts';

interface ProductPickerProps {
  stores: readonly StoreRecord[];
  form: MarketingForm;
  onCancel(): void;
  /** Gets all items of the plan, those of other stores too. */
  onOk(items: MarketingItem[]): void;
}

export function MarketingProductPicker(props: ProductPickerProps) {
  void props;
  return null;
}

interface SkuPickerProps {
  item: MarketingItem;
  onCancel(): void;
  onOk(skus: DiscountedSku[]): void;
}

export function MarketingSkuPicker(props: SkuPickerProps) {
  void props;
  return null;
}
