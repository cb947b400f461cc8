/*
 * Runs the real offer state against a host in memory to check the order of changes, decisions,
 * closing and late answers. The tests steer the host through shared variables: what it holds, how
 * long each answer takes, and how generating or skipping ends. `sent` then shows which commands
 * went out, and `offer.state()` what the seller would see. Every variable is set anew before each
 * test.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { PreviewPatch, SourcingPreview } from '../../contract/sourcing/preview.ts';
import type { RecordState } from '../../contract/sourcing/records.ts';
import { prepare } from '../../sourcing/new-offer.ts';
import { revise } from '../../sourcing/offer-edits.ts';
import { applyRows } from '../../sourcing/row-edits.ts';
import { sampleOffer } from '../../sourcing/test-offers.ts';
import { createOpenOffer } from './open-offer.ts';

interface Order {
  id: string;
  preview: PreviewPatch;
}

let preview: SourcingPreview;
/** What has become of the offer; null while the seller hasn't decided on it. */
let status: RecordState | null;
let sent: string[];
/** How long each answer takes, in milliseconds. */
let delays: number[];
let generate: () => unknown;
let skip: () => unknown;

const HOST: Record<string, (order: Order) => unknown> = {
  'sourcing1688.preview': () => preview,
  'sourcing1688.preview_update': ({ preview: patch }) => {
    // When `applyRows` throws, the assignment isn't reached, and the host goes on with the preview
    // it had.
    preview = applyRows(preview, patch);
    return preview;
  },
  'sourcing1688.record_get': ({ id }) => {
    // An undecided offer has no record, so reading it again after a failed step finds nothing and
    // leaves the state as it is.
    if (!status) throw new Error('没有找到');
    return { id, status, plan_id: 'plan', failure_reason: '', payload: preview };
  },
  'sourcing1688.generate': () => generate(),
  'sourcing1688.skip': () => skip(),
};

async function invoke(type: string, order: Order): Promise<unknown> {
  // Noted before the delay, so the list has the order of sending and not that of the answers.
  sent.push(type.replace('sourcing1688.', ''));
  await pause(delays.shift() ?? 0);
  // The copy keeps the offer's state from sharing objects with the host, so a change on one side
  // can't show on the other by itself.
  return structuredClone(HOST[type]?.(order));
}
Object.assign(window, { listingApp: { invoke } });

const costs = () => preview.expanded_skus.map(({ cost }) => Number(cost));

beforeEach(() => {
  preview = revise(prepare(sampleOffer(), { multiplier: 2, image_mode: 'product' }, 'offer'), {
    category_path: '家居日用 → 收纳整理 → 收纳箱',
  });
  status = null;
  sent = [];
  delays = [];
  generate = () => ({ queued: true, plan_id: '' });
  skip = () => ({ skipped: true });
});

async function openNew() {
  const offer = createOpenOffer(() => {});
  assert.equal(await offer.showNew('offer'), true);
  // Drops the read that opened the offer, so a test sees only the commands it causes.
  sent = [];
  return offer;
}

const [first, second] = ['透明-小号:1', '奶油白-小号:1'];

test('changes follow each other without waiting, and a plan is made of all of them', async () => {
  const offer = await openNew();
  // If both were sent at once, the second would be handled 30 ms before the first. `sent` alone
  // wouldn't tell, but the plan must also come after both.
  delays = [30, 0];
  const changes = [offer.correct(first, { cost: '7' }), offer.correct(second, { cost: '8' })];
  await offer.generate();
  await Promise.all(changes);
  assert.deepEqual(costs(), [7, 8]);
  assert.deepEqual(sent, ['preview_update', 'preview_update', 'generate']);
  assert.equal(offer.state().preview, null);
});

test('no plan is made when the last change was refused, and the others are kept', async () => {
  const offer = await openNew();
  // The expectation is attached at once, since the rejection comes while `generate` is still being
  // awaited.
  const refused = assert.rejects(offer.correct(first, { cost: 'x' }), /成本“x”有误/);
  const taken = offer.correct(second, { cost: '8' });
  await offer.generate();
  await Promise.all([refused, taken]);
  assert.deepEqual(costs(), [2.5, 8]);
  assert.ok(!sent.includes('generate'));
  assert.equal(offer.state().deciding, null);
  // Works this time because `settle` counts only refusals that come after it is called, and the
  // earlier one is already counted.
  await offer.generate();
  assert.equal(sent.at(-1), 'generate');
});

test('only a new offer is skipped when it is closed', async () => {
  const cases: [decided: RecordState | null, skipped: boolean][] = [
    [null, true],
    ['queued', false],
  ];
  for (const [decided, skipped] of cases) {
    status = decided;
    sent = [];
    const offer = createOpenOffer(() => {});
    // What makes `close` skip an offer is that it has no record. `showNew` leaves the record null,
    // while `showRecord` fills it.
    await (decided ? offer.showRecord('offer') : offer.showNew('offer'));
    await offer.close();
    assert.equal(offer.state().preview, null);
    assert.equal(sent.includes('skip'), skipped);
  }
});

test('a new offer that can’t be skipped doesn’t hold the seller', async () => {
  const offer = await openNew();
  skip = () => {
    throw new Error('磁盘已满');
  };
  // The first close tries to skip and fails, so the offer stays open with the reason. The second
  // hides it without another try and keeps the reason in view.
  await offer.close();
  assert.match(offer.state().failure, /磁盘已满/);
  await offer.close();
  assert.deepEqual([offer.state().preview, offer.state().failure], [null, '磁盘已满']);
  assert.equal(await offer.showNew('offer'), true);
});

test('an offer that was queued without an answer is not skipped afterwards', async () => {
  const offer = await openNew();
  generate = () => {
    // The host queues the offer before the error, so the read that follows finds a record. From
    // then on `close` no longer takes the offer for a new one.
    status = 'queued';
    throw new Error('软件没有回应');
  };
  await offer.generate();
  assert.match(offer.state().failure, /没有回应/);
  await offer.close();
  assert.ok(!sent.includes('skip'));
});

test('an offer waits until the one before is closed, also while that is still being read', async () => {
  const offer = createOpenOffer(() => {});
  status = 'queued';
  delays = [20];
  const opening = offer.showRecord('other');
  // Nothing is shown yet, as the other read takes 20 ms, but a read under way already counts as an
  // open offer.
  assert.equal(await offer.showNew('offer'), false);
  await opening;
  assert.equal(offer.state().record?.id, 'other');
});

test('an answer that doesn’t come holds up only its own offer', async () => {
  status = 'skipped';
  const offer = createOpenOffer(() => {});
  await offer.showRecord('offer');
  delays = [100];
  let isAnswered = false;
  const late = offer.change({ bundle: true }).then(() => {
    isAnswered = true;
  });
  // Lets the change reach the host first, so that it takes the delay of 100 ms and not the read on
  // the next line.
  await pause(0);
  await offer.showRecord('other');
  await offer.change({ brand_adopted: true });
  assert.deepEqual([preview.brand_adopted, isAnswered], [true, false]);
  await late;
});

test('a run that has begun closes the offer for changes', async () => {
  status = 'queued';
  const offer = createOpenOffer(() => {});
  await offer.showRecord('offer');
  status = 'preparing';
  await assert.rejects(offer.correct(first, { cost: 'refused' }));
  // The new status arrives without `follow`: after a refused change, an offer with a record is
  // read again.
  assert.equal(offer.state().record?.status, 'preparing');
});

test('an open offer tells when its plan is ready', async () => {
  status = 'generating';
  const offer = createOpenOffer(() => {});
  await offer.showRecord('offer');
  status = 'generated';
  // `follow` reads because 'generating' is a status in which the run has begun. For a queued offer
  // it would do nothing.
  await offer.follow();
  assert.equal(offer.state().record?.status, 'generated');
});
