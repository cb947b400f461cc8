/*
 * Takes orders of five images through planning, the seller's agreement, making and checking, with
 * scripted answers in place of the services. Answers for the image service are queued with
 * images.next, those of the checking model are set with script, and questions collects what the
 * seller was asked. Most tests end by counting requests, because a request for an image stands for
 * a payment. A promise as an answer holds a run at a known point until the test resolves it.
 */
import assert from 'node:assert/strict';
import { appendFileSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import { NO_VISION_MODEL } from '../../contract/images/reviews.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { openOrderedImages } from './test-images.ts';

const IMAGE_REVIEW = 'builder.sop_single_image_review';
const SET_REVIEW = 'builder.sop_image_review';

test('the seller agrees once to what a plan can cost, and works on while its images are made', async t => {
  const { images, questions, open, wish, act, read, sent } = await openOrderedImages(t);
  const suites = open();
  // Two clicks make one plan.
  const [plan, same] = await Promise.all([suites.plan(wish), suites.plan(wish)]);
  assert.equal(same.id, plan.id);
  // Each image is made once at least and three times at most, so 5 to 15 are paid. The checks are
  // one for each picture and one for the set, 5 + 1 = 6. At most they are 15 + 1 and another set
  // check for each of the 10 repeats, 26.
  assert.deepEqual(plan.next_run, { images: 5, paid: [5, 15], checks: [6, 26] });

  const { id: plan_id, approval_digest } = plan;
  const held = Promise.withResolvers<undefined>();
  // The first image stays under way until this promise is resolved, so the changes to the form
  // fall into the middle of the run.
  images.next('images', held.promise);
  // Both calls start before either has ended. The second has to be refused while the first one
  // waits, or the seller would be asked twice for the same plan.
  const [started, second] = await Promise.allSettled([
    suites.run({ plan_id, approval_digest }),
    suites.run({ plan_id, approval_digest }),
  ]);
  assert.equal(started.status, 'fulfilled');
  assert.match(String(second.status === 'rejected' && second.reason), /正在等待确认或执行/);
  assert.equal(questions.length, 1);
  assert.equal(questions[0]?.title, `制作商品图片 · ${(await read()).preparation.name}`);
  assert.match(questions[0]?.detail ?? '', /付费 5 至 15 次.*共 6 至 26 次/s);

  // Neither a price nor a title makes the images outdated.
  const { form } = await read();
  const skus = form?.skus?.map(sku => ({ ...sku, price: Number(sku.price) + 5 }));
  // Saving any earlier could come before the request was sent, and then the test would say nothing
  // about a run under way.
  await images.taken('images');
  await act('save', { form: { ...form, skus, title: '另一个标题' } });
  held.resolve(undefined);
  const done = await suites.stopped(plan_id);
  assert.deepEqual([done.state, done.error, done.remaining], ['ready', '', 0]);
  assert.deepEqual([images.requests.images.length, sent(IMAGE_REVIEW)], [5, 5]);
  // Nothing is left to agree to, so running a finished plan again gives its state without another
  // question.
  assert.equal((await suites.run({ plan_id, approval_digest })).state, 'ready');
  assert.equal(questions.length, 1);
});

test('a simulation asks for the work, but never for money', async t => {
  const { questions, seller, open, wish } = await openOrderedImages(t);
  const suites = open(true);
  seller.answer = async () => 0;
  const { id: plan_id, approval_digest } = await suites.plan(wish);
  await suites.run({ plan_id, approval_digest });
  // The default lets a run that asked nothing fail on the text below, not on taking a missing
  // question apart.
  const [{ detail, buttons } = { detail: '', buttons: [] }] = questions;
  assert.match(detail ?? '', /^模拟图片，不收费\n这次制作 5 张/);
  // The buttons are joined to the text, so they may not speak of money either.
  assert.doesNotMatch(`${detail} ${buttons}`, /付费|扣费|费用/);
});

test('the seller is reminded of one-click main images only as long as these can take the place of planned ones', async t => {
  const { images, questions, seller, open, wish, finish } = await openOrderedImages(t);
  seller.hasOneclick = true;
  const suites = open();
  // The refused request keeps the first run from getting ready. Only so does the same plan ask a
  // second time, now without the reminder.
  images.next('images', { status: 400 });
  const stopped = await finish(suites, await suites.plan(wish));
  assert.notEqual(stopped.state, 'ready');
  await finish(suites, stopped);
  assert.deepEqual(
    questions.map(({ detail }) => /有一键主图做好了/.test(detail ?? '')),
    [true, false],
  );
});

test('what changes before the seller has agreed stops a plan, and costs nothing', async t => {
  const { images, questions, seller, open, wish, act, read, root, channels } = await openOrderedImages(t);
  let suites = open();
  const { id: plan_id, approval_digest } = await suites.plan(wish);
  const run = () => suites.run({ plan_id, approval_digest });

  await assert.rejects(suites.run({ plan_id, approval_digest: 'old' }), /图片规划刚刚有改动/);

  const { preparation } = await read();
  const [photo] = preparation.requests?.[wish.request_id]?.input.source_images ?? [];
  const bytes = readFileSync(photo?.path ?? '');
  appendFileSync(photo?.path ?? '', 'changed');
  await assert.rejects(run(), new RegExp(`“${photo?.name}”已被改动或删除`));
  // The photo gets its old bytes back. Otherwise each run below would stop at the photo, not at
  // the change it is meant to stop at.
  writeFileSync(photo?.path ?? '', bytes);
  assert.equal(questions.length, 0);

  const [channel] = await channels.list();
  await channels.change(async () => [{ ...channel, price_note: '约 0.40 元/张' } as never]);
  // The new product name isn't undone between the rounds, so this change has to come last.
  const changes: [() => Promise<unknown>, RegExp][] = [
    [() => channels.change(async () => [{ ...channel, enabled: false } as never]), /已删除或停用/],
    [async () => suites.pauseAll(), /正在退出或更新/],
    [() => act('save', { data: { name: '另一个商品' } }), /商品资料有改动/],
  ];
  for (const [change, error] of changes) {
    // The change is made inside the answer: after the question was put, but before the agreement
    // takes effect. A run that checked only before asking would miss it and pay.
    seller.answer = async () => {
      await change();
      return 1;
    };
    await assert.rejects(run(), error);
    // The channel is restored and the suites are opened anew, since a disabled channel or the
    // pause for closing would also stop the next round.
    await channels.change(async () => [channel as never]);
    suites = open();
    assert.equal((await suites.stopped(plan_id)).state, 'planned');
  }
  // One question for each of the three changes. The outdated digest and the changed photo were
  // refused before anyone was asked.
  assert.deepEqual([questions.length, images.requests.images.length], [3, 0]);
  assert.match(questions[0]?.detail ?? '', /约 0.40 元/);

  // A damaged file keeps only the images from being made, until the seller has put it away.
  await suites.close();
  const file = join(root, 'runtime/image-connector/plans.json');
  writeFileSync(file, '{"damaged');
  suites = open();
  await assert.rejects(run(), /商品图片的制作记录文件已损坏.*核对已付费的图片/s);
  assert.equal((await read()).id, wish.id);
  // Once the file is gone, the same suites work again without being reopened, and they know of no
  // plans.
  rmSync(file);
  assert.deepEqual(await suites.status({ id: wish.id }), []);
});

test('a pause and the end of the program wait for the image that is under way', async t => {
  const { images, open, wish, finish } = await openOrderedImages(t);
  let suites = open();
  const plan = await suites.plan(wish);
  const run = { plan_id: plan.id, approval_digest: plan.approval_digest };
  // One answer is held back for the image under way at the pause, the other for the one under way
  // when the program ends.
  const answers = [Promise.withResolvers<undefined>(), Promise.withResolvers<undefined>()] as const;
  images.next('images', ...answers.map(({ promise }) => promise));

  await suites.run(run);
  await images.taken('images');
  // The pause is only noted here. The run stops after the image it is waiting for, which leaves 5
  // - 1 = 4.
  assert.equal((await suites.pause(plan.id)).pause_requested, true);
  answers[0].resolve(undefined);
  const paused = await suites.stopped(plan.id);
  assert.deepEqual([paused.state, paused.remaining, paused.pause_requested], ['paused', 4, false]);

  await suites.run(run);
  await images.taken('images', 2);
  // The closing isn't awaited yet, because it waits for the image whose answer is given on the
  // next line. Awaiting it here would never end.
  const closed = suites.close();
  answers[1].resolve(undefined);
  await closed;
  suites = open();
  const found = await suites.stopped(plan.id);
  // The image that came during the closing was stored: the reopened suites find 3 left, not 4.
  assert.deepEqual([found.state, found.remaining], ['paused', 3]);
  assert.equal((await finish(suites, found)).state, 'ready');
  // Five requests for five images, so neither interruption has led to a second payment.
  assert.equal(images.requests.images.length, 5);
});

test('an image that stays wrong is made three times, and ends the plan only when all others are finished', async t => {
  const { images, open, wish, finish, folder, script } = await openOrderedImages(t);
  const suites = open();
  const plan = await suites.plan(wish);
  const [first, second] = plan.slots;
  const fails = (slot: typeof first, times: number) => ({
    type: IMAGE_REVIEW,
    match: { 'context.image_plan.id': slot?.plan_image_id },
    times,
    do: 'merge',
    result: { passed: false, checks: { issues: ['颜色不对'] } },
  });
  // With times 0 the rule never runs out, so the first image fails at each try. The second fails
  // twice and passes at its third.
  script({ rules: [fails(first, 0), fails(second, 2)] });
  const ended = await finish(suites, plan);
  assert.deepEqual(
    [ended.state, ended.slots.map(({ state }) => state)],
    ['manual_review', ['downloaded', 'completed', 'completed', 'completed', 'completed']],
  );
  assert.match(ended.error, /^第 1 张重做 2 次/);
  // Three tries for each of the first two images and one for each of the other three: 3 + 3 + 3 =
  // 9.
  assert.deepEqual([images.requests.images.length, ended.paid_images], [9, 9]);
  // Each of them was paid, so each is kept.
  assert.equal(readdirSync(join(folder, 'retries')).length, 4);
  await assert.rejects(finish(suites, ended), /重试上限/);
});

test('an image that does not fit the others is made again, and the set is checked anew', async t => {
  const { images, open, wish, finish, script, sent } = await openOrderedImages(t);
  const suites = open();
  const plan = await suites.plan(wish);
  const odd = { passed: false, failed_slot_ids: [plan.slots[1]?.id], issues: ['背景太暗'] };
  script({ rules: [{ type: SET_REVIEW, do: 'merge', result: { ...odd, observed: { verdict: 'fail' } } }] });
  const done = await finish(suites, plan);
  assert.equal(done.state, 'ready', done.error);
  // One image is made again, so there are 5 + 1 requests and as many single checks. The set is
  // checked before and after it.
  assert.deepEqual([images.requests.images.length, sent(IMAGE_REVIEW), sent(SET_REVIEW)], [6, 6, 2]);
  assert.match(JSON.stringify(images.requests.images.at(-1)?.body), /背景太暗/);
});

test('a run makes no image again that the seller has not agreed to', async t => {
  const { images, questions, open, wish, finish, script } = await openOrderedImages(t);
  const suites = open();
  const plan = await suites.plan(wish);
  const [first, , third] = (await finish(suites, plan)).slots;
  const rejected = [{ id: first?.id ?? '', asset_sha256: first?.asset?.sha256 ?? '', reason: '太暗' }];
  const odd = { passed: false, failed_slot_ids: [third?.id], issues: ['和其他图片不同'] };
  // The set check now finds fault with the third image, while the seller is asked about the first
  // one only.
  script({ rules: [{ type: SET_REVIEW, do: 'merge', result: { ...odd, observed: { verdict: 'fail' } } }] });
  const paused = await finish(suites, plan, rejected);
  // For the first image 1 to 2 payments are possible. With the set that makes 1 + 1 = 2 checks at
  // least, and at most 2 + 1 and one more set check for the repeat, 4.
  assert.match(questions.at(-1)?.detail ?? '', /制作 1 张.*付费 1 至 2 次.*共 2 至 4 次/s);
  assert.match(paused.error, /^第 3 张和新的图片不一致/);
  // Five images and the one that was agreed to make 6 requests. The third waits in a paused plan,
  // since making it would cost more than the seller has said yes to.
  assert.deepEqual(
    [paused.state, paused.next_run.paid, images.requests.images.length],
    ['paused', [1, 3], 6],
  );
  assert.equal((await finish(suites, paused)).state, 'ready');
  assert.equal(images.requests.images.length, 7);
});

test('an image that the seller sends back is made again, and one whose file is gone comes back for nothing', async t => {
  const { images, open, wish, finish, folder, questions, act, order } = await openOrderedImages(t);
  const suites = open();
  const plan = await suites.plan(wish);
  const { slots } = await finish(suites, plan);
  const [first, second] = slots;
  for (const image of [first, second]) rmSync(join(folder, image?.asset?.path ?? ''));
  const asset_sha256 = first?.asset?.sha256 ?? '';
  const rejected = { id: first?.id ?? '', asset_sha256, reason: '杯子缺了把手' };
  // A rejection names the very picture that was seen. With another digest it is refused, so it
  // can't hit a newer picture.
  await assert.rejects(finish(suites, plan, [{ ...rejected, asset_sha256: 'other' }]), /有变化/);
  const done = await finish(suites, plan, [rejected]);
  assert.equal(done.state, 'ready', done.error);
  // Five requests from the first run and one for the image that was sent back. The second image
  // lost its file too, but needed none.
  assert.equal(images.requests.images.length, 6);
  assert.match(JSON.stringify(images.requests.images.at(-1)?.body), /杯子缺了把手/);
  assert.equal(bytesDigest(readFileSync(join(folder, second?.asset?.path ?? ''))), second?.asset?.sha256);

  // Another name makes it another order. Its images are there already, and only the set is checked anew.
  await act('save', { data: { name: '另一个名称' } });
  const next = await suites.plan(await order());
  // The new plan takes over all five images. They were paid with the earlier plan, so its own
  // count of paid images stays 0.
  assert.deepEqual([next.remaining, next.paid_images, next.next_run.paid], [0, 0, [0, 0]]);
  assert.equal((await finish(suites, next)).state, 'ready');
  assert.match(questions.at(-1)?.detail ?? '', /不付费做图.*共 1 次/s);
  assert.equal(images.requests.images.length, 6);
});

test('a service that gives useless images is paid for two of them, and an unknown one is never ordered again', async t => {
  const { images, open, wish, finish, act, order, questions } = await openOrderedImages(t);
  const suites = open();
  const plan = await suites.plan(wish);
  // A picture of 300 by 100 has the ratio 3, which is further than the tolerance of 0.02 from the
  // planned shape.
  const wide = await sharp({ create: { width: 300, height: 100, channels: 3, background: '#888' } })
    .png()
    .toBuffer();
  const useless = { body: { data: [{ b64_json: wide.toString('base64') }] } };
  // The first run stops after two useless pictures, so the broken connection is left for the first
  // request of the second run.
  images.next('images', useless, useless, 'break-off');
  const stopped = await finish(suites, plan);
  assert.match(stopped.error, /^第 1、2 张：.*比例/);
  assert.equal(images.requests.images.length, 2);
  assert.equal((await finish(suites, stopped)).state, 'uncertain');
  // The two useless pictures were paid and aren't ordered again by themselves, so 5 - 2 = 3 are
  // left to make.
  assert.match(questions.at(-1)?.detail ?? '', /^这次制作 3 张/);
  assert.equal(images.requests.images.length, 3);

  await act('save', { data: { name: '另一个名称' } });
  // The seller can settle there what has become of them.
  const next = await suites.plan(await order());
  // Each useless picture can be settled in one way, the request without an answer in two. The last
  // two images were never ordered.
  assert.deepEqual(
    next.slots.map(({ unsettled }) => unsettled?.settlements.length ?? 0),
    [1, 1, 2, 0, 0],
  );
  await assert.rejects(finish(suites, next), /结果未知/);
  assert.equal(images.requests.images.length, 3);
});

test('a set that was made anew is checked anew, however often its checks are held up', async t => {
  const { open, wish, finish, script, sent, questions } = await openOrderedImages(t);
  const suites = open();
  let plan = await finish(suites, await suites.plan(wish));
  // The plan is read when this is called, so the digests are those of the latest pictures. From 0
  // it sends back the first two images, from 1 only the second.
  const sentBack = (from: number) =>
    plan.slots
      .slice(from, 2)
      .map(({ id, asset }) => ({ id, asset_sha256: asset?.sha256 ?? '', reason: '杯子缺了把手' }));
  const [first, second] = plan.slots;
  const of = (slot: typeof first) => ({ match: { 'context.image_plan.id': slot?.plan_image_id } });
  const refused = { do: 'error', message: NO_VISION_MODEL, times: 1 };
  // Each rule works once: the first image fails its check, the second can't be checked, and later
  // the set can't be checked either.
  script({
    rules: [
      { type: IMAGE_REVIEW, ...of(first), do: 'merge', result: { passed: false }, times: 1 },
      { type: IMAGE_REVIEW, ...of(second), ...refused },
      { type: SET_REVIEW, ...refused },
    ],
  });
  plan = await finish(suites, plan, sentBack(0));
  // The failed first image has to be made again, which is the one payment that is sure to come.
  assert.deepEqual([plan.state, plan.next_run.images, plan.next_run.paid[0]], ['paused', 1, 1]);
  // The second image wasn't checked yet, and never will be.
  plan = await finish(suites, plan, sentBack(1));
  // The first image is made again after its failed check and the second because it was sent back,
  // which gives 2 single checks and one of the set.
  assert.match(questions.at(-1)?.detail ?? '', /制作 2 张.*共 3 次/s);
  // All images have passed by now, but the set check was refused, so that one check is still open.
  assert.deepEqual([plan.state, plan.next_run.images, plan.next_run.checks[0]], ['paused', 0, 1]);
  assert.equal((await finish(suites, plan)).state, 'ready');
  // One set check in the first run, one that was refused, and one that passed.
  assert.equal(sent(SET_REVIEW), 3);
});

test('the first channel makes no more images as soon as the seller has ordered them from another one', async t => {
  const { images, open, wish, channels, act, read, finish } = await openOrderedImages(t);
  const suites = open();
  const { id: plan_id, approval_digest } = await suites.plan(wish);
  const held = Promise.withResolvers<undefined>();
  images.next('images', held.promise);
  await suites.run({ plan_id, approval_digest });
  await images.taken('images');

  const other = 'other';
  // The other channel is a copy under a new id, so the two differ in nothing but the id and the
  // key.
  await channels.change(async all => [...all, { ...all[0], id: other } as never]);
  await channels.storeKey(other, 'key');
  await assert.rejects(suites.plan({ ...wish, profile_id: other }), /重新采用方案/);
  await act('image_workbench', { operation: 'create', image_system_version: 2 });
  const start = { operation: 'start', profile_id: other };
  const { image_request_id: request_id } = await act<{ image_request_id: string }>('image_workbench', start);
  // The answer arrives only after the order has moved to the other channel. The image is still
  // stored, so 4 are left and not 5.
  held.resolve(undefined);
  const stopped = await suites.stopped(plan_id);
  assert.deepEqual([stopped.state, stopped.remaining], ['paused', 4]);
  assert.match(stopped.error, /已改用另一个渠道/);
  assert.equal((await read()).preparation.status, '准备中');
  const next = await suites.plan({ ...wish, request_id, profile_id: other });
  assert.equal((await finish(suites, next)).state, 'ready');
  // One image from the first channel and five from the other. The new plan doesn't take over the
  // one that the first channel made.
  assert.equal(images.requests.images.length, 6);
});

test('a model without verdicts is asked about two images only', async t => {
  const { open, wish, finish, script, sent } = await openOrderedImages(t);
  const suites = open();
  // An answer without a verdict pauses the plan, while a failed call leaves it uncertain, as
  // nobody knows how that call has ended.
  for (const [rule, state] of [
    [{ do: 'merge', result: { passed: null } }, 'paused'],
    [{ do: 'error' }, 'uncertain'],
  ] as const) {
    // The count runs on through both rounds, so each one is measured from where it began.
    const earlier = sent(IMAGE_REVIEW);
    script({ rules: [{ type: IMAGE_REVIEW, times: 0, ...rule }] });
    const plan = await finish(suites, await suites.plan(wish));
    assert.deepEqual([plan.state, sent(IMAGE_REVIEW) - earlier], [state, 2]);
    assert.match(plan.error, /^第 1、2 张：/);
  }
});
