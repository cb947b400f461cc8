/*
 * Runs the queue of plans in a windowless program, with a scripted sidecar, a clock that the tests
 * move and a seller whose answers they set. Most tests save an offer, have it generated, wait
 * until its record has settled, and then compare the status, the reason and how often the model
 * was asked. What the seller does in between is put into `meanwhile`, which runs whenever the
 * queue waits. All tests share one program and folder, so each uses new offers and compares counts
 * with those taken before.
 */
import assert from 'node:assert/strict';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import { DISK_FULL, MODEL_BUSY, SAME_ERROR_AGAIN } from '../../contract/recognized-messages.ts';
import type { SourcingImage } from '../../contract/sourcing/preview.ts';
import { sidecarRequests } from '../../host/sop-api/test-service.ts';
import { openWindowless } from '../../host/test-windowless.ts';
import type { Question } from '../../platform/desktop/index.ts';
import type { Rule } from '../../sidecar/protocol/script.ts';
import { testRoot, writeScript } from '../../sidecar/test-process.ts';
import { testPhoto } from '../../workbench/preparation/files/test-photos.ts';
import { pictureFolder } from '../pictures.ts';
import { sampleSku } from '../test-offers.ts';
import { openRecords } from './records.ts';
import { saveOffer, settled } from './test-records.ts';

const root = testRoot();
/**
 * These are the positions of the buttons in the question about an earlier plan.
 */
const [KEEP, ANEW] = [0, 1];
/** What the seller is asked, and what they answer. */
let questions: string[];
let answer: (question: Question) => Promise<number>;
/** What happens while the queue waits for the model. */
let meanwhile: () => Promise<unknown>;
/**
 * The program's clock. It only moves forward, and isn't reset between tests.
 */
let time = Date.now();

const program = openWindowless(root, {
  answer(question) {
    questions.push(question.message);
    return answer(question);
  },
  // Waiting takes no real time: the clock jumps ahead, and whatever the test has planned for the
  // pause happens before the queue goes on.
  async wait(ms) {
    time += ms;
    await meanwhile();
  },
  now: () => time,
});
const { invoke } = program;

// The script is emptied as well, so that a rule left by one test can't fail a request of the next.
beforeEach(() => {
  questions = [];
  answer = async () => KEEP;
  meanwhile = async () => {};
  writeScript(root, {});
});
after(async () => {
  await program.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Without `times`, the rule serves for one request, and the next one reaches the model.
 */
const BUSY: Rule = { type: 'builder.sop_plan', do: 'error', message: MODEL_BUSY };

test('a price that is corrected while the model is busy is the one that the plan gets', async () => {
  const id = await saveOffer(invoke, newOffer());
  const paid = countPaid();
  writeScript(root, { rules: [BUSY] });
  // The queue may wait more than once, but the price is corrected only in the first pause.
  meanwhile = once(async () => {
    const { expanded_skus } = await invoke('sourcing1688.preview', { record_id: id });
    const row_updates = [{ row_key: expanded_skus[0]?.row_key ?? '', price: '19.90' }];
    await invoke('sourcing1688.preview_update', { record_id: id, preview: { row_updates } });
  });
  const plan = await planOf(id);
  // Two requests: the one that was turned away as busy and the one that succeeded. `countPaid`
  // counts requests, whether or not they cost anything.
  assert.deepEqual([plan.form.skus?.[0]?.price, countPaid()], [19.9, paid + 2]);
});

/**
 * Each `act` happens between the busy answer and the next attempt. The record must then settle
 * with this status and reason.
 */
const WHILE_BUSY = {
  'the seller has edited the plan': {
    async act(id: string) {
      const { id: job, revision, preparation, form } = await productOf(id);
      // Saving needs the versions that were just read, both of the product and of its preparation.
      const versions = { revision, preparation_revision: preparation.revision };
      await invoke('sop.preparation_save', {
        id: job,
        ...versions,
        form: { ...form, title: '自己的标题'.repeat(6) },
      });
    },
    status: 'needs_review',
    reason: '原商品方案在排队期间已被修改，请先核对',
  },
  'the seller has taken it back': {
    act: (id: string) => invoke('sourcing1688.skip', { record_id: id, queue_action: 'cancel' }),
    status: 'skipped',
    reason: '',
  },
  'the seller has deleted its listing': {
    act: async (id: string) => invoke('builder.delete', { id: (await productOf(id)).builder_id ?? '' }),
    status: 'failed',
    reason: '这款的商品方案已经删除。需要时可以重新生成',
  },
} as const;

for (const [name, { act, status, reason }] of Object.entries(WHILE_BUSY)) {
  test(`the model isn't asked again when ${name}`, async () => {
    const id = await saveOffer(invoke, newOffer());
    const paid = countPaid();
    writeScript(root, { rules: [BUSY] });
    meanwhile = once(() => act(id));
    await invoke('sourcing1688.generate', { record_id: id });
    const record = await settled(invoke, id);
    // A second request that came late would be missed if the count were taken while the queue is
    // still at work.
    await idle();
    assert.deepEqual([record.status, record.failure_reason, countPaid()], [status, reason, paid + 1]);

    // A retry leads to a plan in all three cases, with one more request. Only the edited plan
    // brings up a question first, as going on would affect the seller's own changes.
    answer = async () => ANEW;
    const plan = await planOf(id, 'retry');
    assert.deepEqual([plan.form.skus?.length, countPaid()], [2, paid + 2]);
    assert.equal(questions.length, status === 'needs_review' ? 1 : 0);
  });
}

test('what the seller has changed in the plan of a failed try stays when its offer has to wait', async () => {
  const [id, other] = [await saveOffer(invoke, newOffer()), await saveOffer(invoke, newOffer())];
  // This message isn't the one for a busy model, so the try fails at once instead of waiting. Its
  // plan remains and can be edited.
  writeScript(root, { rules: [{ ...BUSY, message: '没有写出标题' }] });
  await invoke('sourcing1688.generate', { record_id: id });
  assert.equal((await settled(invoke, id)).status, 'failed');
  const { act, status, reason } = WHILE_BUSY['the seller has edited the plan'];
  writeScript(root, { rules: [BUSY] });
  // The other offer is the one that finds the model busy. During its pause the first offer is
  // queued again, and its plan is edited while it has to wait for its turn.
  meanwhile = once(async () => {
    await invoke('sourcing1688.generate', { record_id: id, queue_action: 'retry' });
    await act(id);
  });
  await planOf(other);
  const record = await settled(invoke, id);
  assert.deepEqual([record.status, record.failure_reason], [status, reason]);
});

/**
 * One error comes from the model and one from a step before it. Neither counts towards the limit
 * on repeated errors.
 */
const UNPAID: [reason: string, rule: Rule][] = [
  ['AI一直在处理其他请求，请稍后重新生成', BUSY],
  [DISK_FULL, { type: 'sourcing1688.template_create', do: 'error', message: DISK_FULL }],
];

for (const [reason, rule] of UNPAID) {
  test(`what costs nothing can be tried again as often as the seller likes: ${reason}`, async () => {
    const id = await saveOffer(invoke, newOffer());
    // With `times: 0` the rule applies to every request, so all three tries fail alike.
    writeScript(root, { rules: [{ ...rule, times: 0 }] });
    // Each pause takes ten minutes more than the queue asked for, so it soon reaches the point
    // where it gives up on a busy model.
    meanwhile = async () => {
      time += 10 * 60_000;
    };
    // The third try is the one that matters: by then the same error has come twice, and the offer
    // must still be accepted.
    for (const queue_action of [undefined, 'retry', 'retry'] as const) {
      await invoke('sourcing1688.generate', { record_id: id, queue_action });
      const { status, failure_reason } = await settled(invoke, id);
      assert.deepEqual([status, failure_reason], ['failed', reason]);
    }
  });
}

test('the same error twice ends the attempts until the seller has changed the offer', async () => {
  const id = await saveOffer(invoke, newOffer());
  writeScript(root, {
    rules: [{ type: 'builder.sop_plan', do: 'error', message: '没有写出标题', times: 0 }],
  });
  const paid = countPaid();
  const again = { record_id: id, queue_action: 'retry' } as const;
  for (let run = 1; run <= 2; run += 1) {
    await invoke('sourcing1688.generate', again);
    assert.equal((await settled(invoke, id)).failure_reason, '没有写出标题');
  }
  // Sending a preview along isn't enough to be let in again. The refusal comes before the model is
  // asked, so the count stays at two.
  await assert.rejects(invoke('sourcing1688.generate', { ...again, preview: { bundle: false } }), {
    message: SAME_ERROR_AGAIN,
  });
  assert.equal(countPaid(), paid + 2);
  writeScript(root, {});
  // A different stock is a change to the offer, and ends the block.
  await invoke('sourcing1688.generate', { ...again, preview: { skus: [{ stock: 12 }, {}] } });
  assert.equal((await settled(invoke, id)).status, 'generated');
});

test('no model is asked for a plan that hasn’t taken over all of the offer’s rows', async () => {
  const id = await saveOffer(invoke, newOffer());
  const paid = countPaid();
  // This is the save that writes the offer's rows into the listing. Its answer gets two empty
  // SKUs, which the queue must notice before it asks the model.
  const save: Rule = { type: 'builder.save', match: { 'form.category3': '收纳箱' }, do: 'merge' };
  writeScript(root, { rules: [{ ...save, result: { form: { skus: [{}, {}] } } }] });
  await invoke('sourcing1688.generate', { record_id: id });
  assert.match((await settled(invoke, id)).failure_reason, /SKU没有完整写入方案/);
  assert.equal(countPaid(), paid);
});

test('an offer whose failure couldn’t be noted goes on with the next read of the list', async () => {
  const id = await saveOffer(invoke, newOffer());
  const failed = { type: 'sourcing1688.record_save', match: { status: 'failed' } };
  const create = { type: 'sourcing1688.template_create' };
  // Both rules serve once: the run fails, and so does the attempt to record that failure. The next
  // run meets neither.
  writeScript(root, { rules: [create, failed].map(request => ({ ...request, do: 'error' })) });
  await invoke('sourcing1688.generate', { record_id: id });
  await idle();
  // The record still says that it is being prepared, although nothing works on it any more.
  // Reading the list is what starts it again.
  assert.equal((await invoke('sourcing1688.record_get', { id })).status, 'preparing');
  await invoke('sourcing1688.records_list', {});
  assert.equal((await settled(invoke, id)).status, 'generated');
});

test('offers wait in the order in which the seller has decided on them, however quickly', async () => {
  // A slow model keeps the later offers waiting long enough for the list to be read.
  writeScript(root, { model_ms: 1000 });
  const ids = await Promise.all([1, 2, 3, 4].map(() => saveOffer(invoke, newOffer())));
  for (const record_id of ids) await invoke('sourcing1688.generate', { record_id });
  const { items } = await invoke('sourcing1688.records_list', { status: 'queued' });
  writeScript(root, {});
  const waiting = items.toSorted((one, other) => Number(one.queue_position) - Number(other.queue_position));
  // How many have already left the queue depends on timing. Those are the first ones, so the rest
  // must equal the end of `ids`: with three waiting, the last three.
  assert.deepEqual(
    waiting.map(({ id }) => id),
    ids.slice(-waiting.length),
  );
  // A single waiting offer would prove nothing about the order.
  assert.ok(waiting.length > 1);
  const plans: string[] = [];
  for (const id of ids) plans.push((await settled(invoke, id)).updated_at);
  // The offers also have to be finished in the order in which they were queued.
  assert.deepEqual(plans, plans.toSorted());
});

test('the plan tells the marketplace the material, whatever the supplier calls it', async () => {
  const attributes = [{ name: '主面料成分', value: '涤纶92%' }];
  const { form } = await planOf(await saveOffer(invoke, { ...newOffer(), attributes }));
  // The supplier's 主面料成分 is taken as 材质, and the answer is 布艺 instead of the supplier's own 涤纶92%.
  assert.deepEqual(form.attributes, [{ name: '材质', value: '布艺' }]);
});

/**
 * The SKU's picture comes before the detail, although the offer lists it last. Names are numbered
 * within each kind, and 红 is the SKU that shows the picture. In the second case there is no main
 * picture, so the SKU's one takes that role.
 */
const PICTURES: [kinds: SourcingImage['kind'][], roles: string[]][] = [
  [
    ['primary', 'primary', 'detail', 'sku'],
    [
      '主图1.png product_primary',
      '主图2.png product_front',
      'SKU图1.png product_front 红',
      '详情图1.png product_detail',
    ],
  ],
  [['sku'], ['SKU图1.png product_primary 红']],
];

for (const [kinds, roles] of PICTURES) {
  test(`images are planned after one main photo of an offer with these pictures: ${kinds}`, async () => {
    const offer = newOffer();
    const folder = pictureFolder(root, offer.id);
    mkdirSync(folder, { recursive: true });
    const images: SourcingImage[] = [];
    // The last one doesn't belong to the offer.
    for (const [order, kind] of [...kinds, 'detail' as const].entries()) {
      // The file outside the folder is really written and marked as saved. It stays behind because
      // its name leads out of the offer's folder, not because it is missing.
      const name = order < kinds.length ? `${order}.png` : '../elsewhere.png';
      const { data } = await testPhoto(name, { shade: order });
      writeFileSync(join(folder, name), Buffer.from(data, 'base64'));
      const picture = { kind, order, name, url: `${kind}${order}`, size: 1, sha256: '' };
      images.push({ ...picture, status: 'saved', selected_for_ai: true });
    }
    // A SKU refers to its picture by URL, not by file name.
    const image = images.find(({ kind }) => kind === 'sku')?.url;
    const skus = [sampleSku(['红'], { price: 5, image }), sampleSku(['蓝'], { price: 6 })];
    const { form, preparation } = await planOf(await saveOffer(invoke, { ...offer, skus }, images));
    // Turns the ids of SKUs into their first values, which are readable in the expected lists.
    const shown = (ids: string[] = []) =>
      form.skus?.flatMap(({ id, value1 }) => (ids.includes(id) ? value1 : []));
    assert.deepEqual(
      preparation.attachments.flatMap(({ name, role, sku_ids }) =>
        role ? [name, role, ...(shown(sku_ids) ?? [])].join(' ') : [],
      ),
      roles,
    );
    const planned = preparation.operation_plan?.proposed?.images;
    assert.ok(planned?.some(({ kind }) => kind === 'main'));
  });
}

test('another plan of the same offer is made only when the seller wants it', async () => {
  const offer = newOffer();
  const first = await planOf(await saveOffer(invoke, offer));
  const paid = countPaid();
  // The same offer id with another price makes a second record of one offer.
  const kept = await saveOffer(invoke, { ...offer, skus: [sampleSku(['红'], { price: 15 })] });
  await invoke('sourcing1688.generate', { record_id: kept });
  const { status, plan_id } = await settled(invoke, kept);
  // The record is skipped but points to the first plan, and the model isn't asked.
  assert.deepEqual([status, plan_id, countPaid(), questions.length], ['skipped', first.id, paid, 1]);
  // The supplier asks more than before. The plan that is there keeps its prices.
  assert.match(questions[0] ?? '', /它的售价是 11.00 ~ 30.00 元，这次是 36.00 元。/);

  answer = async () => ANEW;
  const second = await planOf(kept);
  assert.notEqual(second.id, first.id);
  assert.deepEqual([countPaid(), questions.length], [paid + 1, 2]);
});

test('an update doesn’t wait for a question, and its answer counts when there is no update', async () => {
  const offer = newOffer();
  await planOf(await saveOffer(invoke, offer));
  // `asked` tells the test that the question is open, and `chosen` holds back the answer until the
  // test gives it.
  const asked = Promise.withResolvers<void>();
  const chosen = Promise.withResolvers<number>();
  answer = () => {
    asked.resolve();
    return chosen.promise;
  };
  const id = await saveOffer(invoke, offer);
  await invoke('sourcing1688.generate', { record_id: id });
  await asked.promise;
  const { resume } = program.sourcing.pauseAll?.() ?? assert.fail();
  // This would never end if the pause had to wait for the seller, as the question is still
  // unanswered here.
  await idle();
  resume();
  chosen.resolve(ANEW);
  assert.equal((await settled(invoke, id)).status, 'generated');
  // The answer given after the pause was used, so the question didn't have to be asked again.
  assert.equal(questions.length, 1);
});

test('a plan that may have been paid is only generated again with a yes, also after the offer was skipped', async () => {
  const id = await saveOffer(invoke, newOffer());
  const paid = countPaid();
  // After a timeout nobody knows whether the model did the work, so the record needs a decision
  // instead of simply failing.
  writeScript(root, { rules: [{ type: 'builder.sop_plan', do: 'error', message: '模型请求超时' }] });
  await invoke('sourcing1688.generate', { record_id: id });
  assert.equal((await settled(invoke, id)).status, 'needs_review');
  await invoke('sourcing1688.skip', { record_id: id });
  // The seller's answer is the first button, which declines. Skipping the offer in between must
  // not make the queue forget that it may have been paid.
  const answered = await invoke('sourcing1688.generate', { record_id: id });
  assert.deepEqual([answered.needs_review, questions.length, countPaid()], [true, 1, paid + 1]);
});

test('all waiting offers are found, however a sidecar lists them', async () => {
  // More than two pages of 100, so the last page is only half full.
  const waiting = Array.from({ length: 250 }, (_, index) => ({ id: `${index}` }));
  // One list heeds the page and gives no total. The other ignores the page, and would be counted
  // several times if its answer were added up for each page.
  const lists = {
    'without their number': (page: number) => waiting.slice((page - 1) * 100, page * 100),
    'all at once': () => waiting,
  };
  for (const [name, list] of Object.entries(lists)) {
    const answer = async (_: string, { page }: { page: number }) => ({ items: list(page) });
    const found = await openRecords(root, answer as never).listAll('queued');
    assert.equal(found.length, waiting.length, name);
  }
});

/** Offers with the same id are the same to the queue. */
function newOffer(): { id: string } {
  // Ids start at 7001 and don't repeat, so no offer meets the plan of another test by accident.
  offers += 1;
  return { id: `${7000 + offers}` };
}
let offers = 0;

/** Has a plan made, and reads it. */
async function planOf(id: string, queue_action?: 'retry'): Promise<ProductView> {
  await invoke('sourcing1688.generate', { record_id: id, queue_action });
  const { status, failure_reason } = await settled(invoke, id);
  // The reason is compared together with the status, so a failed run shows its cause in the test's
  // output.
  assert.deepEqual([status, failure_reason], ['generated', '']);
  return productOf(id);
}

async function productOf(id: string): Promise<ProductView> {
  const { plan_id } = await invoke('sourcing1688.record_get', { id });
  return (await invoke('sop.get', { id: plan_id })) as ProductView;
}

function countPaid(): number {
  return sidecarRequests(root, 'builder.sop_plan').length;
}

async function idle(): Promise<void> {
  // This pause uses real time, unlike the queue's own waiting.
  while (program.sourcing.underWay() > 0) await pause(10);
}

function once(work: () => Promise<unknown>): () => Promise<void> {
  let isDone = false;
  return async () => {
    if (isDone) return;
    // Set before the work starts, so a pause that occurs during the work doesn't start it a second
    // time.
    isDone = true;
    await work();
  };
}
