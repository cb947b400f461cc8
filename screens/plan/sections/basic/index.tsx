import type { SectionProps } from '../section.ts';

export function BasicSection({ product }: SectionProps) {
  return <section className="panel card">{product.id}</section>;
}
