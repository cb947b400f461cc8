/*
 * Checks the style references chosen for hero, detail and SKU images and returns them in a
 * complete shape. Each domain is checked by itself against the style photos among the sources, and
 * the first broken rule throws a refusal. build and the validators all read the references through
 * here, so they apply the same rules.
 */
import type { DomainReferences, StyleReferences } from '../../../contract/images/planned-image.ts';
import type { SourceImage, StyleDomain } from '../../../contract/images/source-images.ts';
import { isRecord } from '../../../contract/payload.ts';
import { refuse } from '../../../platform/refusal.ts';

/** What the seller calls the kinds of images that can have style references. */
const DOMAINS = { hero: '主图', detail: '详情图', sku: 'SKU图' } as const satisfies Record<
  StyleDomain,
  string
>;

/** The chosen style references. Each must be a style photo of the product. */
export function styleReferences(references: unknown, sources: SourceImage[]): StyleReferences {
  // Null or undefined means that nothing was chosen, and gives three empty domains.
  const chosen = references ?? {};
  if (!isRecord(chosen) || hasOtherKeys(chosen, Object.keys(DOMAINS)))
    throw refuse('图片参考图分域结构无效，请重新选择风格参考图');
  const styles = new Set(
    sources.filter(({ role }) => role === 'style_reference').map(({ asset_id }) => asset_id),
  );
  return {
    hero: domainReferences(chosen.hero, DOMAINS.hero, styles),
    detail: domainReferences(chosen.detail, DOMAINS.detail, styles),
    sku: domainReferences(chosen.sku, DOMAINS.sku, styles),
  };
}

function domainReferences(chosen: unknown, label: string, styles: ReadonlySet<unknown>): DomainReferences {
  const domain = chosen ?? { asset_ids: [] };
  if (
    !isRecord(domain) ||
    hasOtherKeys(domain, ['asset_ids', 'primary_asset_id']) ||
    !Array.isArray(domain.asset_ids)
  )
    throw refuse(`风格参考没有保存，请重新选择：${label}`);
  const asset_ids: string[] = domain.asset_ids;
  // A repeated id makes the set smaller than the list: ['a', 'a'] has size 1 against length 2.
  if (new Set(asset_ids).size < asset_ids.length || !asset_ids.every(id => styles.has(id)))
    throw refuse(`参考图必须来自本次已确认风格素材：${label}`);
  const primary_asset_id = (domain.primary_asset_id ?? null) as string | null;
  // The primary is optional, but must be in its own domain's list.
  if (primary_asset_id !== null && !asset_ids.includes(primary_asset_id))
    throw refuse(`主参考图不属于当前分域：${label}`);
  return { asset_ids: [...asset_ids], primary_asset_id };
}

function hasOtherKeys(record: object, keys: string[]): boolean {
  return Object.keys(record).some(key => !keys.includes(key));
}
