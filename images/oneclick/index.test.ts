/*
 * Runs whole sets against a local image service and looks at what the seller would see, what has
 * been sent and what the ledger says. Each test opens a project of its own, queues unusual answers
 * with `service.next` and then sends the operations of the page. The service is shared and goes on
 * counting, so tests compare differences and not totals. Where a moment matters, `hold` keeps
 * answers back, `service.taken` waits until the requests have arrived, and the test acts in
 * between.
 */
import assert from 'node:assert/strict';
import { cpSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, type TestContext, test } from 'node:test';
import type { ImageProfile } from '../../contract/images/channels.ts';
import type { OneclickSet } from '../../contract/images/oneclick-set.ts';
import { encryptWithoutPowerShell } from '../../platform/test-system.ts';
import {
  type Answer,
  type ImageService,
  openImageService,
  type Service,
} from '../../tests/setup/image-service.ts';
import { findsFaults, missesLine, saying, tooSmall, withoutUsage } from '../../tests/setup/text-answers.ts';
import { openChannels } from '../channels/index.ts';
import type { OneclickOptions } from './index.ts';
import { inputDigest, type OneclickInput } from './product-input.ts';
import { JOB, openSetsOf, testProject } from './test-sets.ts';

encryptWithoutPowerShell();
let service: ImageService;
before(async () => {
  service = await openImageService();
});
after(() => service.close());

/**
 * Downloads are missing here on purpose: fetching a picture that is paid for costs nothing more.
 */
const PAID: Service[] = ['plans', 'texts', 'images', 'checks', 'readings'];

async function openProduct(t: TestContext, options: Partial<OneclickOptions> = {}) {
  const project = await testProject(t);
  const { root, product } = project;
  const sets = openSetsOf(root, options);
  const wish = { job_id: JOB };
  // Requests of earlier tests are taken off, so `paid` counts from the opening of this product.
  const before = paid();
  const status = () => sets.status(wish);
  const send = (operation: string, sent: object = {}) => sets.dispatch(operation, wish, sent);

  /** Lets a run come to its end. */
  async function run(sent: object = {}): Promise<OneclickSet> {
    // `dispatch` returns while the images are still being made, hence the wait. With
    // `confirm_copy: false` a set runs although nobody has confirmed its texts; a bare
    // `send('run')` is refused then.
    const { set_id } = await send('run', { retry_rejected: true, confirm_copy: false, ...sent });
    await sets.wait(set_id);
    return status();
  }
  /** The seller says yes to the question about requests whose result is unknown. */
  async function agree({ recovery_check: question }: OneclickSet, sent: object): Promise<OneclickSet> {
    // Also checks that there is a question at all. The yes has to name each request that it
    // settles.
    assert.ok(question);
    const ids = question.calls.map(({ attempt_id }) => attempt_id);
    return run({ ...sent, retry_unknown_check_attempt_id: question.attempt_id, settle_attempt_ids: ids });
  }
  return {
    ...project,
    sets,
    status,
    send,
    run,
    agree,
    prepare: (more = {}) => sets.dispatch('prepare', { ...wish, ...more }, sets.input(product)),
    paid: () => paid() - before,
  };
}

function paid(): number {
  return PAID.reduce((sum, name) => sum + service.requests[name].length, 0);
}

function countMade({ slots }: OneclickSet): number {
  return slots.filter(({ state }) => state === 'completed').length;
}

test('a set still fits its product when only the category and the title have changed', () => {
  const input = {
    name: '收纳箱',
    category: ['', '', ''],
    copy_info: { title: '收纳箱' },
    facts: [],
  } as unknown as OneclickInput;
  // The seller may settle both after the images were planned, and the set must not count as
  // outdated for it.
  const copy_info = { ...input.copy_info, title: '折叠收纳箱' };
  const settled = { ...input, copy_info, category: ['家居日用', '收纳整理', '收纳箱'] };
  assert.equal(inputDigest(settled), inputDigest(input));
  assert.notEqual(inputDigest({ ...input, name: '文件盒' }), inputDigest(input));
});

test('ten images are planned, made, repaired, made again and changed, and the seller takes those that they want', async t => {
  const { prepare, run, send, status, entries, paid } = await openProduct(t);
  service.next('texts', withMark);
  const planned = await prepare();
  assert.deepEqual([planned.status, planned.slots.length, planned.copy_confirmed], ['等你确认', 10, false]);
  // One bad title blocks its own image and doesn't make the planning fail.
  assert.match(planned.slots[2]?.blocking_reason ?? '', /^标题不能带标点/);
  await assert.rejects(send('run'), /请先确认图片文案/);
  // All ten texts are sent each time, with just the third one changed.
  const copy = planned.slots.map(({ id, title, subtitle }) => ({ id, title, subtitle }));
  const changed = (title: string) =>
    send('confirm_copy', { copy: copy.with(2, { ...Object(copy[2]), title }) });
  await assert.rejects(changed('第一好用'), /第3张：图片文案命中违禁词：第一/);
  // The first title with a mark added breaks two rules at once, and one message names both. The
  // third image gets the blame for the repeated beginning, as the first one comes before it.
  await assert.rejects(changed(`${planned.slots[0]?.title}！`), /第3张：标题不能带标点.*开头两个字必须唯一/);
  await changed('近看做工');

  // One line that isn't read counts as a fault, so that image is made a second time: 11 versions
  // for 10 images.
  service.next('readings', missesLine);
  let set = await run();
  assert.deepEqual([set.stage_text, countMade(set)], ['10张图片已生成，请选图后放进商品', 10]);
  assert.equal(set.slots.flatMap(({ versions = [] }) => versions).length, 11, 'one image was repaired');

  const first = set.slots[0]?.id;
  // Kept to find this first version again after the image was made again and edited.
  const before = set.slots[0]?.sha256;
  await send('redo', { slot_id: first });
  // The first redo has taken away the finished state, so a second one finds nothing to replace.
  await assert.rejects(send('redo', { slot_id: first }), /还没有做好/);
  const faults = findsFaults('盖子少了一个');
  // Three faulty checks in a row use up the stages of this image. The last result, from the dear
  // model, is kept with a warning.
  service.next('checks', faults, faults, faults);
  set = await run();
  assert.match(set.slots[0]?.active_version_id ?? '', /-1-pro$/);
  assert.match(set.slots[0]?.review_warning ?? '', /仍有问题/);
  const { cost_cny } = entries().find(({ stage }) => stage.endsWith('-1-pro')) ?? {};
  // 2048 × 2048 is 4,194,304 pixels and so above the limit for small images: 0.6 for the output
  // plus 0.02 for the second picture. The first picture is free.
  assert.equal(cost_cny, 0.62, 'a large image of the dear model, after two pictures');

  const edit = {
    slot_id: first,
    instruction: '把番茄换成胡萝卜',
    region: { x: 0.7, y: 0.1, width: 0.2, height: 0.2 },
  };
  // 0.9 + 0.2 is beyond the right edge.
  await assert.rejects(
    send('local_edit', { ...edit, region: { x: 0.9, y: 0, width: 0.2, height: 0.1 } }),
    /0到1/,
  );
  const { length: made } = service.requests.images;
  // Not awaited, so that the redo below meets an edit whose request is already with the service.
  const editing = send('local_edit', edit);
  await service.taken('images', made + 1);
  await assert.rejects(send('redo', { slot_id: first }), /局部修改正在处理，请稍候/);
  set = await editing;
  const [slot] = set.slots;
  assert.match(slot?.versions?.at(-1)?.version_id ?? '', /-edit$/);
  // The region reaches the model in words: x from 0.7 to 0.9 and y from 0.1 to 0.3 is the upper
  // right.
  assert.match(JSON.stringify(service.requests.images.at(-1)?.body), /只修改画面上右区域.*把番茄换成胡萝卜/);
  const original = slot?.versions?.find(({ sha256 }) => sha256 === before);
  set = await send('select_version', { slot_id: first, version_id: original?.version_id });
  assert.equal(set.slots[0]?.sha256, before);

  for (const { id } of set.slots.slice(0, 2)) await send('select', { slot_id: id, selected: false });
  const chosen = set.slots.slice(2).map(({ id }) => id);
  // The list has to match the stored selection. One image too few means that the page shows
  // something outdated.
  await assert.rejects(send('accept', { selected_slot_ids: chosen.slice(1) }), /选中的图片有变化/);
  const { validated_selection = [] } = await send('accept', { selected_slot_ids: chosen });
  assert.deepEqual(
    validated_selection.map(({ order }) => order),
    [3, 4, 5, 6, 7, 8, 9, 10],
  );
  assert.equal(entries().length, paid());
  const { spent_cny, reserved_cny } = await status();
  const costs = entries().map(({ cost_cny = 0 }) => cost_cny);
  // Sums of decimal fractions differ in their last digits, so a tiny difference is allowed.
  assert.ok(Math.abs(spent_cny - costs.reduce((sum, cost) => sum + cost, 0)) < 1e-9);
  assert.equal(reserved_cny, 0);
});

test('whatever answer is lost, its request is sent again only after a yes, and all that it may have cost is counted', async t => {
  const html = { status: 502, body: '<html>' };
  const json = { status: 500, body: { error: { code: 'InternalError', message: 'busy' } } };
  const nonsense = saying(() => 'nothing');
  // The third value is what a yes means for the lost request. Without a usable response it counts
  // as not executed, an unusable result is discarded, and a check or reading is simply asked for
  // again.
  const lost: [service: Service, answer: Answer, settlement: string][] = [
    ['plans', 'break-off', 'not_executed'],
    ['plans', nonsense, 'discard_result'],
    ['texts', json, 'not_executed'],
    ['images', html, 'not_executed'],
    ['images', tooSmall, 'discard_result'],
    ['checks', 'break-off', 'review_again'],
    ['readings', nonsense, 'review_again'],
  ];
  for (const [name, answer, settlement] of lost) {
    const { prepare, run, agree, paid, entries } = await openProduct(t);
    // A sample has no checks.
    const sample_only = ['plans', 'texts', 'images'].includes(name);
    service.next(name, answer);
    let set: OneclickSet = await prepare({ sample_requested: sample_only });
    // A lost plan or text already stops `prepare`. The other answers are lost only when images are
    // made.
    if (!set.error) set = await run({ sample_only });
    const { recovery_check: question } = set;
    assert.deepEqual(
      [set.error_code, question?.calls.map(call => call.settlement)],
      ['UNKNOWN_OUTCOME', [settlement]],
      name,
    );
    const before = paid();
    // Without a yes the run is refused, and the count below shows that nothing has left.
    await assert.rejects(run({ sample_only }), /结果未知/);
    assert.equal(paid(), before, name);
    set = await agree(set, { sample_only });
    // When the plan or its texts were lost, the yes finishes the planning and the set then rests
    // until its texts are agreed to. Another run makes the images.
    if (!set.copy_confirmed) set = await run({ sample_only });
    assert.deepEqual([set.error, set.sample_done ?? countMade(set)], [undefined, sample_only || 10], name);
    // Two requests plan the set and one is the lost one. A sample adds 1 image, which makes 4; a
    // whole set adds an image, a check and a reading for each of ten, which makes 33.
    assert.equal(paid(), 2 + (sample_only ? 1 : 30) + 1, name);
    assert.equal(entries().length, paid());
    // The lost request stays in the costs even though its replacement has worked.
    assert.ok(set.unclear_cny > 0);
  }
});

test('what is refused costs nothing, and one image that is always refused keeps no other from being made', async t => {
  const { prepare, run, send, paid, entries } = await openProduct(t);
  await prepare();
  const busy = { status: 429 };
  service.next('images', busy);
  assert.equal(countMade(await run()), 10, 'it was sent again at once');
  // 2 for the plan, 30 for the images and 1 that was refused. The refused one has its ledger entry
  // as well.
  assert.deepEqual([paid(), entries().length], [33, 33]);
  // An image isn't lost because another one was wanted in its place.
  await send('redo', { slot_id: 's01' });
  // One refusal is made up for at once, as above. Two in a row leave the image unmade.
  service.next('images', busy, busy);
  const [{ image_path, versions } = {}] = (await run()).slots;
  assert.equal(image_path, '');
  const { slots, error } = await send('select_version', {
    slot_id: 's01',
    version_id: versions?.[0]?.version_id,
  });
  // Taking back the earlier version also clears the error and selects the image again.
  assert.deepEqual([slots.filter(({ selected }) => selected).length, error], [10, undefined]);

  const other = await openProduct(t);
  await other.prepare();
  service.next('images', busy, busy);
  let set = await other.run({ sample_only: true });
  assert.equal(set.error, '第1张：火山方舟暂时拒绝了请求，请稍后点重试（HTTP 429）');
  // A refusal is a known outcome, so there is nothing to ask the seller.
  assert.equal(set.recovery_check, null);
  // Its turn comes last.
  service.next('images', ...Array(9).fill(undefined), busy);
  set = await other.run();
  // The last ones of the others may still be checked at that moment.
  const { length: there } = set.slots.filter(({ image_path }) => image_path);
  assert.deepEqual([set.error_code, there, set.can_accept], ['PROVIDER_REJECTED', 9, true]);
});

test('the limits hold, also for what is under way, and finished images stay', async t => {
  const product = await openProduct(t, { budgetLimits: { total: 1.5 } });
  const { prepare, run, send, status, root, entries, sets } = product;
  // The limit of one set holds on its own, apart from the total of 1.5 for all sets.
  await assert.rejects(prepare({ budget_cny: 8.5 }), /费用上限不能超过默认任务上限/);
  await prepare();
  let set = await run();
  assert.match(set.error ?? '', /^已到费用上限，停在第\d+张图片.*。所有套图累计上限1\.5元，可在 /);
  assert.equal(set.error_code, 'BUDGET_LIMIT');
  assert.ok(set.total_cny <= 1.5 && countMade(set) > 0 && set.can_accept);
  assert.ok(
    set.slots.some(({ selected }) => !selected),
    'an image that was not made is not wanted',
  );
  // The refused set must not replace the first one as the set of this product.
  await assert.rejects(prepare({ set_id: 'another', budget_cny: 0.01 }), /已到费用上限/);
  assert.equal((await status()).set_id, set.set_id, 'the paid images keep their place');
  const known = entries().length;
  const { spent_cny } = await status();
  // An unreadable ledger must stop all spending, but neither hide what the set has cost nor block
  // the images that are there.
  writeFileSync(join(root, 'runtime/image-oneclick/ledger.json'), '{');
  set = await run();
  assert.equal(set.spent_cny.toFixed(4), spent_cny.toFixed(4));
  assert.match(set.error ?? '', /费用记录损坏，这次没有扣费.*ledger\.json$/);
  assert.ok(known > 0 && set.can_accept);
  // Another product can still be looked at.
  assert.equal((await sets.budget()).total_cap_cny, 1.5);
  // Accepting costs nothing, so it works without a readable ledger.
  assert.ok((await send('accept')).validated_selection?.length);
});

test('images that are under way count with what they may cost', async t => {
  const { prepare, run } = await openProduct(t);
  const { spent_cny } = await prepare();
  const { length: made } = service.requests.images;
  const release = hold('images', 3);
  // Each image reserves 0.12. Two make 0.24 and fit into 0.25, a third would make 0.36 and has to
  // wait in vain, although none of them is answered yet.
  const running = run({ budget_cny: spent_cny + 0.25 });
  await service.taken('images', made + 2);
  release();
  assert.equal((await running).error_code, 'BUDGET_LIMIT');
  // The third held answer was not used and would otherwise go to the next test.
  service.clear('images');
  assert.equal(service.requests.images.length, made + 2);
});

test('a set stops when the seller wants it, while it is planned and while images are made', async t => {
  const { prepare, run, send, status, paid, sets } = await openProduct(t);
  let release = hold('plans');
  const planning = prepare();
  await service.taken('plans', service.requests.plans.length + 1);
  assert.equal((await status()).working, true);
  // The pause shows at once, even though the request for the plan is still open.
  assert.equal((await send('pause')).status, 'paused');
  release();
  let set: OneclickSet = await planning;
  // The plan was paid, but the texts were not asked for any more. A pause is no error.
  assert.deepEqual(
    [set.working, set.paused, set.error, set.slots.length, paid()],
    [false, true, undefined, 0, 1],
  );
  // Goes on with the planning and stops again for the texts, before any image.
  set = await run();
  assert.deepEqual([set.slots.length, set.copy_confirmed], [10, false]);

  release = hold('images');
  const { set_id } = await send('run', { confirm_copy: false });
  await service.taken('images', service.requests.images.length + 1);
  await assert.rejects(send('redo', { slot_id: 's01' }), /先暂停/);
  // Pauses the sets as a closing or updating program does. `resume` takes that back.
  const { resume } = sets.pauseAll();
  assert.equal(sets.underWay(), 1);
  release();
  await sets.wait(set_id);
  set = await status();
  assert.deepEqual([set.paused, set.error, set.stage_text], [true, undefined, '已暂停，点击继续']);
  // 2 requests for the plan and at most 3 images that were under way together.
  assert.ok(paid() <= 5);
  resume();
  assert.equal(countMade(await run()), 10);
  // 2 + 30: the pauses have made nothing be paid twice.
  assert.equal(paid(), 32);
});

test('nothing more is paid for once the seller has deleted the product, not even the check of an image', async t => {
  const gone = new Set<string>();
  // The real question whether the product is gone is replaced by a set that the test can fill.
  const { prepare, run } = await openProduct(t, { isGone: async id => gone.has(id) });
  await prepare();
  const { length: checked } = service.requests.checks;
  const { length: made } = service.requests.images;
  const release = hold('images', 3);
  const running = run();
  await service.taken('images', made + 3);
  // All three images are with the service by now. They still arrive, but no check follows and none
  // counts as completed.
  gone.add(JOB);
  release();
  const set = await running;
  assert.deepEqual([set.paused, set.error, countMade(set)], [true, undefined, 0]);
  assert.equal(service.requests.checks.length, checked);
});

test('an answer without its costs is used, and a photo that has changed since stops the set', async t => {
  const { prepare, run, root, paid } = await openProduct(t);
  await prepare();
  service.next('images', withoutUsage);
  let set = await run();
  // The image is there, so nobody has to be asked about it. The run stops all the same, and the
  // reserved 0.12 counts as unclear.
  assert.match(set.error ?? '', /^第\d张图片已经做好，但没有说明费用，按预留的 0\.12 元计入/);
  assert.deepEqual([set.recovery_check, set.unclear_cny], [null, 0.12]);
  const before = paid();
  // The photo no longer has the digest that the set was planned with, which has to show before
  // anything is paid.
  writeFileSync(join(root, 'photo.png'), 'another photo');
  set = await run();
  assert.match(set.error ?? '', /^实物照片已变化，这次没有扣费/);
  assert.equal(paid(), before);
});

test('a paid image that could not be fetched is fetched later, also when another channel pays by then', async t => {
  const { prepare, run, send, root, paid, storedSet } = await openProduct(t);
  const unavailable = { status: 503 };
  await prepare({ sample_requested: true });
  service.next('downloads', unavailable);
  let set = await run({ sample_only: true });
  // The request is known to be paid and just its picture is missing, so this is not an unclear
  // outcome.
  assert.deepEqual([set.sample_done, set.recovery_check], [undefined, null]);
  // The seller may go on only when the service has it no more. Also, they may have moved the folder.
  const moved = join(root, 'moved');
  cpSync(join(root, 'runtime'), join(moved, 'runtime'), { recursive: true });
  const { length: tried } = service.requests.downloads;
  // Each of the two places fetches the picture for itself, which makes two more downloads.
  for (const place of [moved, root]) await openSetsOf(place).recover();
  const { length: fetched } = service.requests.downloads;
  assert.equal(fetched, tried + 2);
  const channels = openChannels({ root, state: join(root, 'runtime') });
  await channels.storeKey('other', 'other-key');
  // The only channel now has another id and key. The picture that was recovered belongs to the
  // set, so this doesn't matter.
  await channels.change(async ([own]) => [{ ...own, id: 'other' } as ImageProfile]);
  const before = paid();
  set = await run({ sample_only: true });
  assert.deepEqual([set.sample_done, set.error, paid()], [true, undefined, before]);
  assert.equal(service.requests.downloads.length, fetched);

  set = await run({ sample_confirmed: true, budget_cny: 0.01 });
  // The sample stays usable even when there is no money for the rest.
  assert.deepEqual([set.error_code, set.can_accept], ['BUDGET_LIMIT', true]);
  set = await run({ budget_cny: 8 });
  const slot_id = set.slots[0]?.id;
  await send('redo', { slot_id });
  service.next('readings', missesLine);
  // The first download is for the redone image and works. The missed line then asks for a repair,
  // and the picture of that one fails.
  service.next('downloads', undefined, unavailable);
  await run();
  // A redo would now throw away an image that has been paid for.
  await assert.rejects(send('redo', { slot_id }), /已经付费，还没有取回/);
  set = await run();
  assert.match(set.slots[0]?.active_version_id ?? '', /-1-repair$/);

  service.next('downloads', unavailable);
  const edit = { slot_id, instruction: '把番茄换成胡萝卜' };
  await assert.rejects(send('local_edit', edit));
  const made = paid();
  // The program was killed before it could note that.
  const file = join(root, `runtime/image-oneclick/sets/${set.set_id}.json`);
  // `JSON.stringify` leaves out undefined values, so the stored set has no error, as if the
  // program had died before writing it.
  writeFileSync(file, JSON.stringify({ ...storedSet(set), error: undefined }));
  const next = openSetsOf(root);
  const wish = { job_id: JOB };
  const { error, set_id } = await next.status(wish);
  // The message is built again from the pending edit, since the file doesn't hold it any more.
  assert.match(error ?? '', /^第1张图片局部修改已经付费/);
  await assert.rejects(next.dispatch('redo', wish, { slot_id: edit.slot_id }), /修改还没有做完/);
  // A plain run takes up the edit again. It fetches the picture and orders nothing, so `paid`
  // stays the same.
  await next.dispatch('run', wish, {});
  await next.wait(set_id);
  set = await next.status(wish);
  assert.match(set.slots[0]?.active_version_id ?? '', /-edit$/);
  assert.deepEqual([set.error, paid()], [undefined, made]);

  writeFileSync(file, '{');
  // A broken set file is reported by its name and is not taken for a product without a set.
  await assert.rejects(openSetsOf(root).status(wish), /请把这个文件移到别处.*\.json$/);
});

test('after a start, paid images can be used while nobody knows what has become of another one', async t => {
  const { prepare, run, root } = await openProduct(t);
  await prepare();
  const held = Promise.withResolvers<'break-off'>();
  const { length: earlier } = service.requests.images;
  service.next('images', held.promise);
  // Of the three images under way one loses its answer, and the other two are paid but can't be
  // fetched at first.
  service.next('downloads', { status: 503 }, { status: 503 });
  const running = run();
  await service.taken('images', earlier + 3);
  held.resolve('break-off');
  assert.equal((await running).can_accept, false);

  const sets = openSetsOf(root);
  // Fetches the two paid pictures. They are selected and usable while the question about the third
  // is still open.
  await sets.recover();
  const { slots, recovery_check } = await sets.status({ job_id: JOB });
  assert.deepEqual([slots.filter(({ selected }) => selected).length, recovery_check?.calls.length], [2, 1]);
});

/** The third title ends with a mark that no title may have. */
const withMark = saying(({ slots }) => {
  // Changes the usual answer and leaves the other nine texts as they are.
  const texts = slots as { title: string }[];
  return { slots: texts.with(2, { ...Object(texts[2]), title: '近看做工！' }) };
});

/** Lets the next requests to a service wait. */
function hold(name: Service, count = 1): () => void {
  const held = Promise.withResolvers<undefined>();
  // All entries share one promise, so a single call of the returned function frees them together.
  // The undefined it settles with stands for the usual answer.
  service.next(name, ...Array(count).fill(held.promise));
  return () => held.resolve(undefined);
}
