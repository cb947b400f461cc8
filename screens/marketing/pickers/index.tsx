export { matchesProductQuery } from './matches-product-query.ts';
export { MarketingProductPicker } from './product-picker.tsx';
export { MarketingSkuPicker } from './sku-picker.tsx';
