import type { OpenProduct } from '../../open-product/index.ts';

export function SkuSpecificationPlan({ product }: { product: OpenProduct }) {
  return <section className="panel card">{product.id}</section>;
}
