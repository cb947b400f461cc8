import { useEffect, useState } from 'react';
import type { Draft } from '../../contract/drafts.ts';
import { invokeInBackground } from '../kit/command.ts';
import { type Navigate, toListing } from '../kit/navigate.ts';
import { readStored } from '../kit/storage.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';

/** Holds the id of the draft that a product plan sent here for review. */
export const REVIEWED_DRAFT = 'sop.review.builder';
/** Holds the id of the product with that plan. Under `sop.review.plan`, earlier versions have stored something else. */
export const REVIEWED_PLAN = 'sop.review.product';

export const TO_PLANNED_LISTING = '继续上架';

/** To the page of a planned listing. Earlier versions didn't store the product of the last one. */
export async function openPlannedListing(
  navigate: Navigate,
  id = readStored(REVIEWED_PLAN),
): Promise<boolean> {
  if (!id) return navigate('plan-check');
  return navigate('builder', toListing(await invokeInBackground('sop.get', { id }, READ_LIMIT)));
}

/** The product whose adopted plan a draft follows. Such a draft is published from the plan's page alone. */
export async function plannedProduct(draft: string): Promise<string | undefined> {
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
