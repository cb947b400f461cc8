/*
 * Shows just the id of the product in a panel.
 */
import type { SectionProps } from '../section.ts';

export function CopySection({ product }: SectionProps) {
  return <section className="panel card">{product.id}</section>;
}
