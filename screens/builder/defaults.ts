import { useLayoutEffect } from 'react';
import type { Draft, DraftForm, DraftSku } from '../../contract/drafts.ts';
import { matchRows } from '../../contract/sku-image-names.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { publishDay } from './usual-target.ts';

/** Fills in what follows from the rest of the listing, as soon as it does. The seller sees it, and can change it. */
export function useDefaults(editor: DraftEditor, { draft, editable }: EditorState): void {
  useLayoutEffect(() => {
    if (draft && editable) fillInDefaults(editor);
  }, [editor, draft, editable]);
}

/** Also called right before a check: the page may have been open since yesterday. */
export function fillInDefaults(editor: DraftEditor): void {
  const { draft, editable } = editor.state();
  const defaults = draft && editable && defaultsFor(draft);
  if (defaults) editor.fillIn(defaults);
}

/** Null when there is nothing to fill in. */
export function defaultsFor(draft: Draft, today?: string): Partial<DraftForm> | null {
  const publish_date = publishDay(draft.form, today);
  const skus = withNamedImages(draft);
  const isLate = publish_date !== draft.form.publish_date;
  return isLate || skus ? { ...(isLate && { publish_date }), ...(skus && { skus }) } : null;
}

/**
 * A SKU without an image takes the one that has its name, when only one can be meant. The same goes for a SKU whose image has
 * come like this, and whose name has changed since. An image that the seller has chosen stays.
 */
function withNamedImages(draft: Draft): DraftSku[] | null {
  const { skus = [] } = draft.form;
  const isOpen = ({ image, named_image }: DraftSku) => !image || image === named_image;
  if (draft.assets.length === 0 || !skus.some(isOpen)) return null;
  const rows = matchRows(draft);
  const next = skus.map((sku, index): DraftSku => {
    const { current = '', suggested = '' } = rows[index] ?? {};
    const isFree = !current || isOpen(sku);
    const isNew = suggested !== '' && suggested !== sku.named_image && suggested !== current;
    return isFree && isNew ? { ...sku, image: suggested, named_image: suggested } : sku;
  });
  return next.some((sku, index) => sku !== skus[index]) ? next : null;
}
