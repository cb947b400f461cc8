/*
 * Checks what the seller is told when a command ends without a clear answer. Each case opens a
 * product over a faked host, runs one step against it and then reads the outcome kept under the
 * step's place. The cases have to run one after the other, because opening a product replaces the
 * host on the shared window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SIDECAR_ENDED } from '../../../../contract/recognized-messages.ts';
import { createOpenProduct } from '../../open-product/index.ts';
import { SUITE_PLACE } from '../edit-planned-images.ts';
import { placeOf } from '../step-under-way.ts';
import { acceptImages } from './accept-images.ts';
import { settleCall } from './settle-unclear-charge.ts';

let count = 0;

/** A product whose host answers these commands. */
function open(answers: Record<string, () => unknown>) {
  // A new id for each product keeps the cases apart.
  const id = `settle-${count++}`;
  const job = { id, revision: 1, form: {}, preparation: { revision: 1, requests: {} }, assets: [] };
  // An entry that throws makes the call reject, as a failed command does. The clone gives each
  // caller a copy of its own, so a change to one answer can't reach the next.
  const invoke = async (type: string) => structuredClone(type === 'sop.get' ? job : answers[type]?.());
  Object.assign(window, { listingApp: { invoke } });
  return createOpenProduct(id, async () => true);
}

test('after a lost answer, the seller learns whether the images stand in the listing', async () => {
  for (const [state, reason, outcome] of [
    ['accepted', `${SIDECAR_ENDED}(1)`, undefined],
    ['ready', `${SIDECAR_ENDED}(1)`, /请再点一次“验收图片”/],
    ['ready', '第 2 张图片的文件被改动过', /^验收图片没有成功：第 2 张/],
  ] as const) {
    const product = open({
      'sop.image_accept': () => {
        throw new Error(reason);
      },
      'sop.image_status': () => [{ id: 'plan', state }],
    });
    await acceptImages(product, { id: 'plan' } as never);
    const { text } = product.state().outcomes[SUITE_PLACE] ?? {};
    if (outcome) assert.match(text ?? '', outcome);
    else assert.equal(text, undefined);
  }
});

test('a call that has moved on before the seller has settled it is not called settled', async () => {
  const slot = { id: 'i', unsettled: { call_id: 'first' } } as never;
  for (const [answer, isTold] of [
    [{ settled: { call_id: 'first' } }, false],
    [{ settled: null }, true],
  ] as const) {
    // With 'first' in `settled`, the answer matches the call that was asked about and nothing is
    // told. With null there is no match, so the seller gets the warning.
    const product = open({ 'sop.image_settle': () => ({ slots: [{ id: 'i', ...answer }] }) });
    await settleCall(product, { id: 'plan' } as never, 'not_executed', slot);
    assert.equal(product.state().outcomes[placeOf(slot)] !== undefined, isTold);
  }
});
