import type { Navigate } from '../../kit/navigate.ts';
import type { OpenProduct } from '../open-product/index.ts';

/** What each section of a product's plan gets. Its product was read already. */
export interface SectionProps {
  product: OpenProduct;
  navigate: Navigate;
}
