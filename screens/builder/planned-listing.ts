import { useEffect, useState } from 'react';
import type { Draft } from '../../contract/drafts.ts';
import { invokeInBackground } from '../kit/command.ts';
import type { Navigate } from '../kit/navigate.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import type { Listing } from './create-and-start.ts';
import type { DraftEditor } from './draft-editor/index.ts';
import { openPlannedListing } from './introduction.tsx';

export const TO_PLANNED_LISTING = '继续上架';

/** The product whose adopted plan a draft follows. */
async function plannedProduct(draft: string): Promise<string | undefined> {
  const jobs = await invokeInBackground('sop.list', { rows: true }, READ_LIMIT);
  return jobs.find(({ builder_id }) => builder_id === draft)?.id;
}

/**
 * The same steps, but a draft that follows an adopted plan is published from the plan's page alone: only that page asks
 * about paid images and shows the prices of each store.
 */
export function withPlan(listing: Listing, editor: DraftEditor, navigate: Navigate): Listing {
  const unlessPlanned = (step: () => Promise<void>) => async () => {
    const { draft } = editor.state();
    if (draft?.state !== 'editing') return step();
    let isPlanned = true;
    await editor.runBuilderAction(async ({ id }) => {
      const product = await plannedProduct(id);
      isPlanned = product !== undefined;
      if (product) await openPlannedListing(navigate, product);
    }, TO_PLANNED_LISTING);
    if (!isPlanned) await step();
  };
  return {
    ...listing,
    createAndStart: unlessPlanned(listing.createAndStart),
    createTask: unlessPlanned(listing.createTask),
  };
}

/** Whether the main button leads to the plan's page. Until that is known, a click finds it out by itself. */
export function useIsPlanned(draft: Draft | null): boolean {
  const [planned, keep] = useState<string>();
  const id = draft?.state === 'editing' ? draft.id : undefined;
  useEffect(() => {
    if (!id) return;
    plannedProduct(id).then(
      product => product && keep(id),
      () => {},
    );
  }, [id]);
  return id !== undefined && planned === id;
}
