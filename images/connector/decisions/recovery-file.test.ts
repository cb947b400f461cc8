/*
 * Brings answers for image requests whose connection broke off. The first test follows one image
 * through refused records, a declined question and a second lost request into the next plan, where
 * the answer is finally taken. The steps build on each other, since the seller's file, the
 * question count and the plan are carried along. The second test joins two lost requests in one
 * plan and answers just one of them.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../contract/images/making.ts';
import type { DiagnosticsView } from '../../../contract/images/provider-diagnostic.ts';
import { openOrderedImages } from '../test-images.ts';

test('an answer that a person brings is the picture of exactly its own request, also in the next order', async t => {
  const { images, open, wish, finish, settle, bringAnswer, seller, questions, act, order } =
    await openOrderedImages(t);
  const suites = open();
  // The cut-off request leaves slots[0] with an attempt but no asset, which is what calledSlot
  // demands.
  images.next('images', 'break-off');
  let plan = await finish(suites, await suites.plan(wish));
  const bring = (filledIn?: object) =>
    bringAnswer(suites, plan, plan.slots[0] as ConnectorSlotView, filledIn);
  const before = questions.length;

  const image = { url: 'https://elsewhere.example/1.png' };
  const wrong: [filledIn: object, RegExp][] = [
    [{ attempt_id: 'earlier' }, /不是这张图片最后一次请求/],
    [{ plan_id: 'other' }, /不是这张图片最后一次请求/],
    [{ response: null }, /没有一张明确图片/],
    [{ response: { data: [image, image] } }, /没有一张明确图片/],
    [{ evidence: ' ' }, /怎样确定/],
    [{ evidence: '填写服务商查询记录及本次响应匹配依据' }, /怎样确定/],
  ];
  // All six are refused while the record is read, before the seller is asked, so the question
  // count stays the same.
  for (const [filledIn, message] of wrong) await assert.rejects(bring(filledIn), message);
  assert.equal(questions.length, before);
  const { width = 0, height = 0 } = plan.slots[0] ?? {};
  const tall = { ...(plan.slots[0] as ConnectorSlotView), width, height: 2 * height };
  await assert.rejects(bringAnswer(suites, plan, tall), /比例和规划的不同/);
  // The shape is checked only after the seller has confirmed, so the count is taken again here.
  const asked = questions.length;
  const file = seller.file ?? '';
  const { id: plan_id, slots } = plan;
  const choice = { plan_id, slot_id: slots[0]?.id ?? '' };
  // The first content is no JSON and has no field line to split at. The second is one byte over
  // the limit and is refused by its size, before it is read.
  for (const [content, message] of [
    ['{"plan_id"', /格式有误/],
    [Buffer.alloc(35 * 1024 * 1024 + 1), /文件过大/],
  ] as const) {
    writeFileSync(file, content);
    await assert.rejects(suites.recoverResponse(choice), message);
  }
  assert.equal(questions.length, asked);
  await assert.rejects(bring({ response: { data: [image] } }), /信任 elsewhere\.example/);
  // The answer is the place of a button: 0 goes back, and only 1 lets recoverResponse import
  // anything.
  seller.answer = async () => 0;
  assert.equal(await bring(), null);
  seller.answer = async () => 1;
  assert.deepEqual(await suites.status({ plan_id }), plan);

  // Its next request is lost as well. The first one doesn't count any more.
  const earlier = readFileSync(file);
  images.next('images', 'break-off');
  plan = await finish(suites, await settle(suites, plan));
  // The old file still carries the attempt_id of the first request, and one differing identity key
  // is enough to refuse it.
  writeFileSync(file, earlier);
  await assert.rejects(suites.recoverResponse(choice), /不是这张图片最后一次请求/);

  await act('save', { data: { name: '另一个名称' } });
  plan = await suites.plan(await order());
  // The renamed product gets a new plan that takes the lost request over, so the answer can be
  // brought there.
  assert.equal(plan.slots[0]?.reused_from?.plan_id, plan_id);
  assert.equal(plan.paid_images, 0);
  // One request is told once.
  const told = (await suites.status({ diagnostics_only: true })) as DiagnosticsView[];
  assert.deepEqual(
    told.flatMap(({ diagnostics }) =>
      diagnostics.map(entry => [entry.plan_id, entry.slot_id, entry.exportable]),
    ),
    [[plan.id, choice.slot_id, true]],
  );

  const found = (await bring()) as ConnectorPlanView;
  assert.deepEqual([found.state, found.slots[0]?.state, found.next_run.images], ['paused', 'received', 4]);
  plan = await finish(suites, found);
  assert.equal(plan.state, 'ready', plan.error);
  // Two lost requests and the four images still to be generated make six. The brought answer adds
  // none.
  assert.equal(images.requests.images.length, 6);
  assert.doesNotMatch(questions.at(-1)?.detail ?? '', /重复扣费/);
  assert.match(questions.at(-1)?.detail ?? '', /其中模型生成 4 张，只收取已付费的 1 张/);
  // The image has its asset now, so calledSlot refuses a further answer.
  await assert.rejects(bring(), /尚无可用成果/);
});

test('an answer that a person brings leaves the other lost requests to be settled', async t => {
  const { images, open, wish, finish, bringAnswer, act, read, order } = await openOrderedImages(t);
  const suites = open();
  const { form } = await read();
  const planWith = async (...colours: string[]) => {
    const skus = form.skus?.map((sku, place) => ({ ...sku, value1: colours[place] }));
    await act('save', { form: { ...form, skus } });
    return suites.plan(await order());
  };
  const planned = await suites.plan(wish);
  const { length: others } = planned.slots.filter(({ kind }) => kind !== 'sku');
  // The empty places stand for requests that go through. All images but the SKU ones come first,
  // so the break hits the first colour, 红色. In the next plan one request goes through and the
  // second colour, 深蓝色, is lost.
  images.next('images', ...Array(others), 'break-off');
  await finish(suites, await planWith('红色', '蓝色'));
  images.next('images', ...Array(1), 'break-off');
  await finish(suites, await planWith('墨绿色', '深蓝色'));
  // Each of the two plans has lost one of these.
  const plan = await planWith('红色', '深蓝色');
  const [first = assert.fail(), second] = plan.slots.filter(({ unsettled }) => unsettled);
  assert.ok(second);
  const found = (await bringAnswer(suites, plan, first)) as ConnectorPlanView;
  // One answer settles one request. The other is still open, and that alone keeps the plan
  // uncertain.
  assert.deepEqual([found.state, found.slots.filter(({ unsettled }) => unsettled).length], ['uncertain', 1]);
});
