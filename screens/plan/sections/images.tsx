import type { SectionProps } from './section.ts';

export function ImagesSection({ product }: SectionProps) {
  return <section className="panel card">{product.id}</section>;
}
