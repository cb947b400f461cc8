import { isDeepStrictEqual } from 'node:util';
import { type DraftForm, storeOptions } from '../../../contract/listings/drafts.ts';
import {
  isNewProductPage,
  type QualificationControl,
  type StoreObservation,
} from '../../../contract/listings/store-observation.ts';
import { asText, isFilled, isRecord } from '../../../contract/payload.ts';
import type { PlatformQualification, PreparationRecord } from '../../../contract/products/preparation.ts';
import { canonicalDigest } from '../../../platform/digest.ts';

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

/** What a check of the certificates was made for. */
export function qualificationSignature(form: DraftForm): string {
  return canonicalDigest([...storeOptions(form), form.brand ?? '', form.attributes ?? []]);
}

/** What the store's own page said about certificates, as long as it holds for the draft. */
export function currentQualification(
  { platform_qualification: found }: PreparationRecord,
  form: DraftForm,
): PlatformQualification | undefined {
  return found?.status === 'clear' && found.signature === qualificationSignature(form) ? found : undefined;
}

/**
 * Why it is still open whether the listing needs a certificate; undefined when it is settled. What the store's own page
 * says counts more than the seller's answer, but a page that couldn't be read says nothing.
 */
export function qualificationIssue(preparation: PreparationRecord, form: DraftForm): string | undefined {
  const { platform_qualification: found, qualification } = preparation;
  if (currentQualification(preparation, form)) return undefined;
  if (found && found.status !== 'untrusted') {
    const { status, signature, issues } = found;
    const isOutdated = status === 'clear' || signature !== qualificationSignature(form);
    return isOutdated ? '平台资质核验已失效，请重新读取当前店铺与类目' : issues.join('；');
  }
  const { status, source = '' } = qualification ?? {};
  if (status === 'not_applicable') return undefined;
  if (status === 'required') return source.trim() ? undefined : '请填写需要资质的依据';
  return found?.issues.join('；') || '请确认这个类目是否需要资质，或核对店铺要求';
}
