/*
 * Checks that an offer that is kept can be read back by a second store on the same directory,
 * which stands for a restart, and that it is gone once undefined is kept.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepare, revise } from './preview.ts';
import { sampleOffer } from './test-offers.ts';
import { openUndecidedOffer } from './undecided-offer.ts';

test('an offer waits with its last corrections until the seller has decided, whenever the program ends', async t => {
  const root = mkdtempSync(join(tmpdir(), 'undecided-'));
  t.after(() => rmSync(root, { recursive: true, maxRetries: 5 }));
  const preview = prepare(sampleOffer(), { multiplier: 2, image_mode: 'product' });
  const corrected = revise(preview, { bundle: true });

  const first = openUndecidedOffer(root);
  assert.equal(first.offer, undefined);
  first.keep(preview);
  // Not awaited in between: the store has to end with the later state.
  first.keep(corrected);
  await first.stored();
  const second = openUndecidedOffer(root);
  // The round trip through JSON drops undefined fields, as the file does.
  assert.deepEqual(second.offer, JSON.parse(JSON.stringify(corrected)));
  second.keep(undefined);
  await second.stored();
  assert.equal(openUndecidedOffer(root).offer, undefined);
});
