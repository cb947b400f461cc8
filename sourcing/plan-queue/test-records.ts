/*
 * Puts a sample offer into the store and waits for a run of it to end. One function builds a
 * preview, gives it a category and saves it as a record; the other polls a record by its id until
 * its status is no longer that of a waiting or running one.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Invoke } from '../../contract/commands/index.ts';
import type { OfferExtract } from '../../contract/sourcing/offers.ts';
import type { SourcingImage } from '../../contract/sourcing/preview.ts';
import type { QueuedPreview, SourcingRecord } from '../../contract/sourcing/records.ts';
import { prepare } from '../new-offer.ts';
import { applyRows } from '../row-edits.ts';
import { sampleOffer } from '../test-offers.ts';

/** Stores a record of an offer that only has to be generated, and returns its id. */
export async function saveOffer(
  invoke: Invoke,
  offer: Partial<OfferExtract> = {},
  images: SourcingImage[] = [],
): Promise<string> {
  const read = prepare(sampleOffer(offer), { multiplier: 2, image_mode: 'product' });
  const preview = applyRows(
    { ...read, images },
    {
      category_path: '家居日用 → 收纳整理 → 收纳箱',
    },
  );
  const { record_id: id, source, title } = preview;
  // Saved as skipped, the record is not in the queue until a test asks for its generation.
  await invoke('sourcing1688.record_save', {
    id,
    offer_id: source.id ?? '',
    source_url: source.url,
    title: title ?? '',
    image_dir: '',
    status: 'skipped',
    plan_id: '',
    failure_reason: '',
    force_new: true,
    payload: preview as QueuedPreview,
  });
  return id;
}

/** The record as soon as its run has ended. */
export async function settled(invoke: Invoke, id: string): Promise<SourcingRecord> {
  // A record that is still skipped counts as ended, so it has to be queued before this is called.
  for (;;) {
    const record = await invoke('sourcing1688.record_get', { id });
    if (!['queued', 'preparing', 'generating'].includes(record.status)) return record;
    await pause(20);
  }
}
