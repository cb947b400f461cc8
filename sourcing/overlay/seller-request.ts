import { isRecord } from '../../contract/payload.ts';
import type { Filters, SellerRequest } from './in-page.ts';

const ACTIONS = ['collect', 'batch', 'stop', 'resume', 'logout'] as const;

/** What the seller has done in a page. What has a wrong form counts as not done. Null for a page without our toolbar. */
export function checkedRequest(answer: unknown): SellerRequest | null {
  if (!isRecord(answer)) return null;
  const { address, action, links, filters } = answer as Record<string, unknown>;
  return {
    address: String(address),
    action: ACTIONS.find(known => known === action) ?? null,
    links: Array.isArray(links) ? links.filter(link => typeof link === 'string') : [],
    filters: isRecord(filters) ? checkedFilters(filters) : null,
  };
}

/** Also for settings that were stored without some of them. */
export function checkedFilters(filters: { [name in keyof Filters]?: unknown } | undefined): Filters {
  const bound = (value: unknown) => (typeof value === 'number' && value >= 0 ? value : null);
  return {
    onlyDropship: filters?.onlyDropship === true,
    minPrice: bound(filters?.minPrice),
    maxPrice: bound(filters?.maxPrice),
    shippingHours: bound(filters?.shippingHours),
  };
}
