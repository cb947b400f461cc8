/*
 * Checks that the offer and the links still to be read outlast a restart, played by opening a
 * second store on the same directory, and that an empty state leaves nothing behind.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepare } from './new-offer.ts';
import { revise } from './offer-edits.ts';
import { sampleOffer } from './test-offers.ts';
import { openUndecidedOffers } from './undecided-offers.ts';

test('an offer waits with its last corrections until the seller has decided, whenever the program ends', async t => {
  const root = mkdtempSync(join(tmpdir(), 'undecided-'));
  t.after(() => rmSync(root, { recursive: true, maxRetries: 5 }));
  const preview = prepare(sampleOffer(), { multiplier: 2, image_mode: 'product' });
  const corrected = revise(preview, { bundle: true });
  const nothing = { links: [] };

  const first = openUndecidedOffers(root);
  assert.deepEqual(first.current, nothing);
  first.keep({ offer: preview, links: ['next'] });
  // Comes while the first state may still be on its way to the disk; `stored` has to wait for this
  // one.
  first.keep({ offer: corrected, links: ['next'] });
  await first.stored();
  const second = openUndecidedOffers(root);
  assert.deepEqual(second.current, JSON.parse(JSON.stringify({ offer: corrected, links: ['next'] })));
  second.keep(nothing);
  await second.stored();
  // Strict equality tells a missing `offer` from an undefined one, so this shows that the file is
  // gone.
  assert.deepEqual(openUndecidedOffers(root).current, nothing);
});
