import { useLayoutEffect, useRef } from 'react';
import { matchRows } from '../../contract/images/sku-image-names.ts';
import type { Draft, DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import type { Listing } from './create-and-start.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { publishDay } from './usual-target.ts';

/**
 * Fills in what follows from the rest of the listing. The seller sees it, and can change it. Only their own changes lead to
 * that: a program may still be at work on a listing that they only look at.
 */
export function useDefaults(editor: DraftEditor, { draft, editable }: EditorState): void {
  const seen = useRef(draft);
  useLayoutEffect(() => {
    const isOpened = draft?.id !== seen.current?.id;
    const isChanged = draft?.form !== seen.current?.form || draft?.assets !== seen.current?.assets;
    if (isOpened) seen.current = draft;
    else if (isChanged && editable) fillInDefaults(editor);
  }, [editor, draft, editable]);
}

/** The listing as the seller sees it: a day that is missing or over is today, also before that is saved. */
export function withPublishDay(draft: Draft): Draft {
  const publish_date = publishDay(draft.form);
  if (draft.state !== 'editing' || publish_date === draft.form.publish_date) return draft;
  return { ...draft, form: { ...draft.form, publish_date } };
}

/** The same steps. Those that check the listing first fill in what the seller sees as filled in. */
export function withDefaults(listing: Listing, editor: DraftEditor): Listing {
  const first = (step: () => Promise<void>) => () => {
    fillInDefaults(editor);
    return step();
  };
  return {
    ...listing,
    createAndStart: first(listing.createAndStart),
    createTask: first(listing.createTask),
  };
}

export function fillInDefaults(editor: DraftEditor): void {
  const { draft, editable } = editor.state();
  const defaults = draft && editable && defaultsFor(draft);
  if (defaults) editor.fillIn(defaults);
}

/** Null when there is nothing to fill in. */
export function defaultsFor(draft: Draft, today?: string): Partial<DraftForm> | null {
  const publish_date = publishDay(draft.form, today);
  const skus = withOwnImages(draft);
  const isLate = publish_date !== draft.form.publish_date;
  return isLate || skus ? { ...(isLate && { publish_date }), ...(skus && { skus }) } : null;
}

/**
 * A SKU without an image takes the one that has its name, when only one can be meant. The only SKU of a product is what the
 * first main image shows. The same goes for a SKU whose image has come like this, and whose name has changed since. An image
 * that the seller has chosen stays.
 */
function withOwnImages(draft: Draft): DraftSku[] | null {
  const { skus = [] } = draft.form;
  const isOpen = ({ image, named_image }: DraftSku) => !image || image === named_image;
  if (draft.assets.length === 0 || !skus.some(isOpen)) return null;
  const rows = matchRows(draft);
  const first = draft.assets.find(({ category }) => category === 'main')?.id;
  const isOnly = skus.length === 1;
  const next = skus.map((sku, index): DraftSku => {
    const { current = '', suggested: named = '', candidates = [] } = rows[index] ?? {};
    const isNamed = candidates.some(({ id }) => id === current);
    // It was the only SKU when it got the main image. That can show any of them now.
    if (!isOnly && !isNamed && current === first && current === sku.named_image)
      return { ...sku, image: '', named_image: '' };
    const suggested = named || (isOnly && first) || '';
    const isFree = !current || isOpen(sku);
    const isNew = suggested !== '' && suggested !== sku.named_image && suggested !== current;
    return isFree && isNew ? { ...sku, image: suggested, named_image: suggested } : sku;
  });
  return next.some((sku, index) => sku !== skus[index]) ? next : null;
}
