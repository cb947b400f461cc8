export { MarketingProductPicker } from './product-picker.tsx';
export { MarketingSkuPicker } from './sku-picker.tsx';
