import { isDeepStrictEqual } from 'node:util';
import {
  isNewProductPage,
  type QualificationControl,
  type StoreObservation,
} from '../../../contract/listings/store-observation.ts';
import { asText, isFilled, isRecord } from '../../../contract/payload.ts';
import type { PlatformQualification } from '../../../contract/products/preparation.ts';

/** The places for certificates on a store's page for new products. */
const CONTROLS = ['goods.qualification_images', 'service.qualification_id_list'];

/**
 * Which certificates a store's own page demands for a category. An observation that is incomplete, or that belongs to
 * another store, category or page, counts as untrusted: it never says that nothing is missing.
 */
export function platformQualificationObservation(
  observation: StoreObservation | null | undefined,
  store_id: string,
  category: string[],
  page = '',
): Pick<PlatformQualification, 'status' | 'items' | 'rule_hash' | 'issues'> {
  const seen = observation?.qualification;
  const items = Array.isArray(seen?.controls) ? seen.controls : [];
  const rule_hash = asText(seen?.rule_hash);
  const trusted =
    observation?.complete === true &&
    seen?.complete === true &&
    seen.source === 'store_browser' &&
    isFilled(store_id) &&
    seen.store_id === store_id &&
    isDeepStrictEqual(seen.category, category) &&
    isNewProductPage(observation.page_url) &&
    seen.page_url === observation.page_url &&
    (!page || seen.page_url === page) &&
    /^[0-9a-f]{64}$/i.test(rule_hash) &&
    items.every(isReadable) &&
    isDeepStrictEqual(items.map(({ control_id }) => control_id).sort(), CONTROLS);
  if (!trusted)
    return { status: 'untrusted', items, rule_hash, issues: ['没能读全资质要求，请重新核对店铺要求'] };

  const missing = items.filter(({ required, satisfied }) => required && !satisfied);
  if (missing.length === 0) return { status: 'clear', items, rule_hash, issues: [] };
  const names = missing.map(({ label }) => label || '资质图片').join('、');
  return {
    status: 'blocked',
    items,
    rule_hash,
    issues: [`店铺还缺资质：${names}。请在店铺后台补齐，再重新核对店铺要求`],
  };
}

function isReadable(control: QualificationControl): boolean {
  return (
    isRecord(control) &&
    typeof control.required === 'boolean' &&
    typeof control.satisfied === 'boolean' &&
    control.visible === true &&
    isFilled(control.required_basis)
  );
}
