import { useEffect, useState } from 'react';
import type { Draft } from '../../contract/listings/drafts.ts';
import { invokeInBackground } from '../kit/command.ts';
import { type Navigate, toListing } from '../kit/navigate.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';

/** Holds the id of the draft that a product plan sent here for review. */
export const REVIEWED_DRAFT = 'sop.review.builder';

export const TO_PLANNED_LISTING = '继续上架';

/** Opens the page of the plan that a draft follows. False when it follows none. */
export async function openPlannedListing(navigate: Navigate, draft: string): Promise<boolean> {
  const id = await plannedProduct(draft);
  if (id) await navigate('builder', toListing(await invokeInBackground('sop.get', { id }, READ_LIMIT)));
  return id !== undefined;
}

/** The product whose adopted plan a draft follows. Such a draft is published from the plan's page alone. */
async function plannedProduct(draft: string): Promise<string | undefined> {
  const jobs = await invokeInBackground('sop.list', { rows: true }, READ_LIMIT);
  return jobs.find(({ builder_id }) => builder_id === draft)?.id;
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
