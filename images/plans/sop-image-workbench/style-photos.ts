import { isDeepStrictEqual } from 'node:util';
import {
  type ImageDraft,
  STYLE_ROLES,
  type StylePrimaryEdit,
  type StylePrimaryEdits,
} from '../../../contract/images/plan-draft.ts';
import type { StyleReferences } from '../../../contract/images/planned-image.ts';
import { type SourceImage, STYLE_DOMAINS, type StyleDomain } from '../../../contract/images/source-images.ts';
import { isRecord } from '../../../contract/payload.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { PlannedProduct } from '../planned-product.ts';
import { type ChosenRoles, roleOf } from './photo-roles.ts';

type StyleSettings = Pick<
  ImageDraft,
  'material_selection' | 'style_references' | 'style_domains' | 'style_primary_edits' | 'reference_mode'
>;

export function noStyles(): StyleReferences {
  const none = () => ({ asset_ids: [], primary_asset_id: null });
  return { hero: none(), detail: none(), sku: none() };
}

/**
 * The styles that a draft's images follow. The seller's choice of the photo that counts most holds as long as that photo is
 * there. `earlier` are the choices before this change.
 */
export function settledStyles(
  { sources }: PlannedProduct,
  { material_selection, style_references, style_domains, style_primary_edits, reference_mode }: StyleSettings,
  earlier: StylePrimaryEdits = style_primary_edits,
): Pick<ImageDraft, 'style_references' | 'style_primary_edits'> {
  const edits = { ...earlier, ...style_primary_edits };
  if (!Object.values(edits).every(isEdit)) throw refuse('风格主参考人工操作记录无效', 400);
  if (reference_mode === 'none') return { style_references: noStyles(), style_primary_edits: edits };

  const styles = syncStyleDomains(style_references, sources, style_domains, material_selection.asset_roles);
  for (const domain of STYLE_DOMAINS) {
    const edit = edits[domain];
    if (!edit) continue;
    const { asset_ids } = styles[domain];
    const primary = edit.action === 'set' ? asset_ids.find(id => id === edit.asset_id) : undefined;
    if (edit.action === 'set' && !primary) {
      if (!isDeepStrictEqual(edit, earlier[domain])) throw refuse('风格主参考必须来自当前域集合');
      edits[domain] = { action: 'clear', touched: true };
    }
    styles[domain] = { asset_ids, primary_asset_id: primary ?? null };
  }
  return { style_references: styles, style_primary_edits: edits };
}

/**
 * Leaves each kind of image only the photos that show a style for it. `chosenDomains` are those that the seller has
 * chosen for photos of another kind. The only photo left is the one whose style counts most.
 */
export function syncStyleDomains(
  references: StyleReferences,
  sources: readonly SourceImage[],
  chosenDomains: Partial<Record<string, StyleDomain>> = {},
  assetRoles: ChosenRoles = {},
): StyleReferences {
  const photos = new Map(sources.map(source => [source.asset_id, source]));
  const fits = (id: string, domain: StyleDomain) => {
    const photo = photos.get(id);
    if (!photo || roleOf(photo, assetRoles) !== 'style_reference') return false;
    const chosen = STYLE_DOMAINS.find(known => STYLE_ROLES[known] === assetRoles[id]);
    if (chosen) return chosen === domain;
    return [undefined, domain].includes(photo.style_domain) || chosenDomains[id] === domain;
  };
  const fitting = noStyles();
  for (const domain of STYLE_DOMAINS) {
    const { asset_ids, primary_asset_id } = references[domain];
    const left = [...new Set(asset_ids)].filter(id => fits(id, domain));
    const primary = left.find(id => id === primary_asset_id) ?? (left.length === 1 ? left[0] : undefined);
    fitting[domain] = { asset_ids: left, primary_asset_id: primary ?? null };
  }
  return fitting;
}

function isEdit(edit: unknown): edit is StylePrimaryEdit {
  return isRecord(edit) && ['set', 'clear'].includes(String(edit.action)) && edit.touched === true;
}
