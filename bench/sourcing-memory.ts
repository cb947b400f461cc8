/*
 * Collects offers one after another in this process and measures how far its resident memory
 * rises. A forked process plays the picture site. `collectOne` puts a new offer into the shared
 * `offer` variable, from which the collection's reader takes it, so two calls must not overlap.
 * One offer is collected before the starting value is read.
 */
import { fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Invoke } from '../contract/commands/index.ts';
import type { OfferExtract } from '../contract/sourcing/offers.ts';
import type { SourcingRecord } from '../contract/sourcing/records.ts';
import type { OfferReader } from '../readers/offer-reader/index.ts';
import { createCollection } from '../sourcing/collection.ts';
import { sampleOffer } from '../sourcing/test-offers.ts';
import { enter } from '../tests/setup/local-hosts.ts';

const SITE = fileURLToPath(new URL('./picture-site.ts', import.meta.url));
const OFFERS = 20;
const PICTURES = 25;

/** By how much the host's memory grows with 20 more offers that have 50 MB of pictures each, in megabytes. */
export async function sourcingMemoryFigure(): Promise<number> {
  const root = mkdtempSync(join(tmpdir(), 'sourcing-memory-'));
  // Its own memory doesn't count.
  const site = fork(SITE);
  // The first message carries the environment that `enter` needs, so collecting can't begin before
  // it arrives.
  const [environment] = await once(site, 'message');
  const leave = enter(environment);
  let offer: OfferExtract = sampleOffer();
  const collection = createCollection({
    root,
    reader: {
      // Reads the variable at each call, so it returns the offer that was set last.
      getWindow: () => null,
      readCurrentOffer: async () => offer,
    } as Partial<OfferReader> as OfferReader,
    invoke: (async type =>
      type === 'sourcing1688.settings_get' ? { multiplier: 2, image_mode: 'product' } : []) as Invoke,
    records: { take: async () => ({}) as SourcingRecord },
    tell() {},
    openWindow: async () => {},
    present: async () => {},
    comeBack: async () => {},
    mayGoOn: () => true,
    wait: async () => {},
    now: Date.now,
  });

  async function collectOne(): Promise<void> {
    // A new name gives every offer picture addresses of its own, so none can be answered from an
    // earlier offer's pictures.
    const name = randomUUID();
    const primary = Array.from(
      { length: PICTURES },
      (_, index) => `https://cbu01.alicdn.com/${name}/${index}`,
    );
    offer = sampleOffer({ images: { primary, sku: [], detail: [] } });
    const { record_id, image_summary } = await collection.readCurrent();
    // An offer with missing pictures would need less memory and make the figure look better than
    // it is.
    if (image_summary.saved !== PICTURES) throw new Error('Not all pictures were saved');
    // Released before the next offer starts, so the growth shows what remains after a release.
    collection.release(record_id);
  }

  try {
    // The space in which one offer is worked on stays, and the next ones use it again.
    await collectOne();
    const before = process.memoryUsage.rss();
    for (let count = 0; count < OFFERS; count += 1) await collectOne();
    // Bytes become megabytes here. Resident memory includes buffers outside the JavaScript heap,
    // and the difference is negative if the process gave memory back.
    return (process.memoryUsage.rss() - before) / 1024 / 1024;
  } finally {
    leave();
    site.kill();
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  }
}
