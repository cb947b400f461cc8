import type { SectionProps } from '../section.ts';

export function CheckSection({ product }: SectionProps) {
  return <section className="panel card">{product.id}</section>;
}
