import type { DraftSku } from '../listings/drafts.ts';
import { trimmed } from '../readiness/draft-parts.ts';

/** The name of a SKU, such as "白色 / 大号". One with the same text twice is called by it once. */
export function skuLabel({ value1, value2 }: Partial<Pick<DraftSku, 'value1' | 'value2'>>): string {
  const values = new Set([value1, value2].map(trimmed).filter(Boolean));
  return [...values].join(' / ') || '默认规格';
}
