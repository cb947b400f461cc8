import { useLayoutEffect, useRef } from 'react';
import type { Draft, DraftForm } from '../../contract/listings/drafts.ts';
import type { Listing } from './create-and-start.ts';
import type { DraftEditor, EditorState } from './draft-editor/index.ts';
import { withOwnImages } from './sku-images-by-name.ts';
import { publishDay } from './usual-stores-and-day.ts';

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

/** The steps of a listing. Those that check the listing first fill in what the seller sees as filled in. */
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
