import assert from 'node:assert/strict';
import { test } from 'node:test';
import { paidImages } from './expected-costs.ts';
import type { ConnectorSlot } from './plan-record.ts';

test('what an earlier plan has paid is not counted again, and what it has only sent is not counted as paid', () => {
  const [sent, own] = [{ id: 'sent' }, { id: 'own' }];
  const reused_from = { plan_id: 'earlier', slot_id: 'i', attempt_id: sent.id };
  const settled = (settlement: string) => ({ settled: { call_id: sent.id, settlement } });
  const cases: [slot: object, paid: number][] = [
    [{ state: 'completed', attempt: sent, asset: {} }, 0],
    [{ state: 'completed', attempt: own, asset: {}, quality_retries: 1 }, 1],
    [{ state: 'submitting', attempt: sent }, 0],
    [{ state: 'received', attempt: sent }, 0],
    [{ state: 'completed', attempt: own, asset: {}, ...settled('not_executed') }, 1],
    [{ state: 'completed', attempt: own, asset: {}, quality_retries: 2, ...settled('not_executed') }, 3],
    [{ state: 'rejected', attempt: sent, ...settled('discard_result') }, 0],
    [{ state: 'completed', attempt: own, asset: {}, ...settled('discard_result') }, 1],
  ];
  for (const [slot, paid] of cases) {
    const taken = { production: { method: 'provider_full_generation' }, reused_from, ...slot };
    assert.equal(paidImages({ slots: [taken as ConnectorSlot] }), paid, JSON.stringify(slot));
  }
});
