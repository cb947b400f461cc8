/*
 * Checks the count of paid images against single slots, each a case with its expected number. A
 * picture that is there or received counts one, every quality retry one more, and so does each
 * call that was given up as discarded. A call that an earlier plan made is left out, because that
 * plan has counted it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Settlement } from '../../contract/images/decisions.ts';
import { paidImages } from './expected-costs.ts';
import type { ConnectorSlot } from './plan-fields.ts';

test('an image is counted with the plan that has paid for it', () => {
  const asset = {} as never;
  const reused_from = { plan_id: 'earlier', slot_id: 'i', attempt_id: 'old' };
  // The last argument list becomes the history: with 'first' and 'second' discarded there and one
  // picture at hand, the count is 2 + 1 = 3.
  const settled = (call_id: string, settlement: Settlement, ...earlier: string[]) => ({
    settled: { call_id, settlement, at: '' },
    settled_history: earlier.map(call_id => ({ call_id, settlement: 'discard_result' as const, at: '' })),
  });
  const cases: [slot: Partial<ConnectorSlot>, paid: number][] = [
    [{ state: 'submitting' }, 0],
    [{ state: 'received' }, 1],
    [{ asset, quality_retries: 2 }, 3],
    [{ state: 'rejected', ...settled('own', 'discard_result') }, 1],
    [{ asset, ...settled('own', 'discard_result') }, 2],
    [{ asset, ...settled('own', 'not_executed') }, 1],
    [{ asset, ...settled('check', 'review_again', 'first', 'second') }, 3],
    // What comes from an earlier plan was paid there, also when nobody knew it yet.
    [{ asset, reused_from }, 0],
    [{ state: 'submitting', reused_from }, 0],
    [{ asset, reused_from, quality_retries: 1 }, 1],
    [{ state: 'rejected', reused_from, ...settled('old', 'discard_result') }, 0],
    [{ asset, reused_from, ...settled('old', 'not_executed') }, 1],
    [{ asset, reused_from, ...settled('own', 'discard_result', 'old') }, 2],
  ];
  for (const [slot, paid] of cases) {
    // Slots whose production isn't paid for are skipped, so each case needs a paid method.
    const production = { method: 'provider_full_generation' };
    const slots = [{ production, ...slot } as ConnectorSlot];
    assert.equal(paidImages({ slots }), paid, JSON.stringify(slot));
  }
});
