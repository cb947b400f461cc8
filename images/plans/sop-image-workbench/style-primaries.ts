/*
 * Settles which photo counts most in each style domain, from the seller's choices and the photos
 * that still fit. The photos are filtered first, so a choice is only ever looked up among those
 * left.
 */
import { isDeepStrictEqual } from 'node:util';
import type { ImageDraft, StylePrimaryEdit, StylePrimaryEdits } from '../../../contract/image-plans.ts';
import { isRecord } from '../../../contract/payload.ts';
import { STYLE_DOMAINS } from '../../../contract/source-images.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { PlannedProduct } from '../planned-product.ts';
import { noStyles, syncStyleDomains } from './styles.ts';

type StyleSettings = Pick<
  ImageDraft,
  'material_selection' | 'style_references' | 'style_domains' | 'style_primary_edits' | 'reference_mode'
>;

/**
 * The styles that a draft's images follow. The seller's choice of the photo that counts most holds as long as that photo is
 * there. `earlier` are the choices before this change.
 */
export function settledStyles(
  { sources }: PlannedProduct,
  { material_selection, style_references, style_domains, style_primary_edits, reference_mode }: StyleSettings,
  earlier: StylePrimaryEdits = style_primary_edits,
): Pick<ImageDraft, 'style_references' | 'style_primary_edits'> {
  // A new choice replaces the earlier one of its domain. The spread makes a new object, so the
  // change to `edits` below doesn't reach the draft.
  const edits = { ...earlier, ...style_primary_edits };
  if (!Object.values(edits).every(isEdit)) throw refuse('风格主参考人工操作记录无效', 400);
  // The choices are kept although no style is followed, so they are still there when the mode
  // changes back.
  if (reference_mode === 'none') return { style_references: noStyles(), style_primary_edits: edits };

  const styles = syncStyleDomains(style_references, sources, style_domains, material_selection.asset_roles);
  for (const domain of STYLE_DOMAINS) {
    const edit = edits[domain];
    // Without a choice, the primary photo found by the filtering stays.
    if (!edit) continue;
    const { asset_ids } = styles[domain];
    const primary = edit.action === 'set' ? asset_ids.find(id => id === edit.asset_id) : undefined;
    if (edit.action === 'set' && !primary) {
      // A choice that is new must name a photo of the domain. An unchanged one whose photo has
      // gone is turned into a cleared one instead, and with the default `earlier` only this second
      // case can occur.
      if (!isDeepStrictEqual(edit, earlier[domain])) throw refuse('风格主参考必须来自当前域集合');
      edits[domain] = { action: 'clear', touched: true };
    }
    styles[domain] = { asset_ids, primary_asset_id: primary ?? null };
  }
  return { style_references: styles, style_primary_edits: edits };
}

function isEdit(edit: unknown): edit is StylePrimaryEdit {
  return isRecord(edit) && ['set', 'clear'].includes(String(edit.action)) && edit.touched === true;
}
