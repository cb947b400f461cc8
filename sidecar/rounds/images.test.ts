/*
 * Drives image requests from the first order to the stored version, with the test playing the
 * host. Each test takes the emitted lines with orders, replies through answer or deliver, moves
 * time on with later, and reads the outcome back from the round's state. An empty furtherOrders
 * shows that nothing more leaves at that point. A request is told apart by its request_id: the
 * same id means that the same image is tried or asked for again, a new one that another image is
 * ordered.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { OUT_OF_REACH } from '../../contract/images/single-image.ts';
import type { RoundImageResult } from '../../contract/rounds/images.ts';
import { slotState } from '../../contract/rounds/state.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { png, writeFiles } from '../drafts/test-draft.ts';
import { type ImageLine, withRound } from './test-round.ts';

const MINUTE_MS = 60_000;
const BUSY: RoundImageResult = {
  state: 'rate_limited_not_accepted',
  accepted: false,
  http_status: 429,
  rate_limit_count: 1,
  error: '图片服务繁忙',
};
/**
 * The text matters as well as the state. With OUT_OF_REACH in it the request has to wait before it
 * leaves again, while in the restart test the same state with another text is followed by an order
 * at once.
 */
const OFFLINE: RoundImageResult = { state: 'failed_before_submit', error: `${OUT_OF_REACH}，没有提交请求` };

test('all images of all links are ordered once each, three at a time', async t => {
  const { orders, deliver, furtherOrders, state, plan_id } = await withRound(t, {
    link_count: 2,
    components: ['images'],
  });
  // Three lines are open and none is answered yet, so a fourth must not come.
  const open = await orders(3);
  assert.deepEqual(await furtherOrders(), []);
  const ordered: ImageLine[] = [];
  for (let line = open.shift(); line; line = open.shift()) {
    ordered.push(line);
    await deliver(line);
    // Each delivery frees one place. Lines delivered and lines still open make up all lines so
    // far: after the 17th delivery that is 17 + 2 = 19, so the last one is fetched, and after the
    // 18th it is 20 and nothing more is awaited.
    if (ordered.length + open.length < 20) open.push(...(await orders()));
  }
  // Link and slot together name a place, so the same slot id in two links counts twice. 20
  // different places in 20 lines mean that none was ordered twice.
  const places = ordered.map(({ payload }) => `${payload.link_id} ${payload.slot_id}`);
  assert.equal(new Set(places).size, 20);
  assert.deepEqual(await furtherOrders(), []);
  const { images } = await state(plan_id);
  for (const { slots, scheduler } of Object.values(images.links)) {
    assert.ok(slots.every(slot => slotState(slot) === 'completed'));
    assert.equal(scheduler.state, 'idle');
  }
});

test('only what has cost nothing is asked for again by itself', async t => {
  const round = await withRound(t);
  const { act, orders, furtherOrders, answer, deliver, later, state, plan_id, slot } = round;
  // Reads the state anew at each call, so it shows the request as it is after the latest answer.
  const first = async () => (await state(plan_id)).images.links['link-1']?.slots[0]?.request;
  const redraw = (again?: true) => act('v2_image', { ...slot, operation: 'redraw', again });
  const idOf = ({ payload }: ImageLine) => payload.request_id;

  // The service refuses it: another request takes its place, once.
  await redraw();
  // The first request is still open, so a second redraw must not order another image.
  await assert.rejects(redraw(), /正在制作/);
  const [refused] = (await orders()) as [ImageLine];
  await answer(refused, { state: 'failed', error: '内容不合规' });
  // The repeated answer must do nothing: the slot holds a request with a new id by now, and
  // changeRequest finds none with the old one.
  await answer(refused, { state: 'failed', error: '内容不合规' });
  const [second] = (await orders()) as [ImageLine];
  assert.notEqual(idOf(second), idOf(refused));
  // The replacement is refused as well. No third request follows, and the error stays for the
  // seller to see.
  await answer(second, { state: 'failed', error: '内容不合规' });
  assert.deepEqual([(await first())?.state, (await first())?.error], ['failed', '内容不合规']);

  // The service is out of reach, or too busy: the same request, three times, each after a while.
  await redraw();
  let [busy] = (await orders()) as [ImageLine];
  const { request_id } = busy.payload;
  // Being out of reach and being too busy count towards the same three repeats: the first answer
  // is OFFLINE, the other two are BUSY.
  for (let repeat = 0; repeat < 3; repeat += 1) {
    await answer(busy, repeat === 0 ? OFFLINE : BUSY);
    if (repeat === 0) assert.deepEqual(await furtherOrders(), []);
    // The waits grow by four each time: 30 seconds, 2 minutes, 8 minutes.
    later(30_000 * 4 ** repeat);
    [busy] = (await orders()) as [ImageLine];
    assert.equal(idOf(busy), request_id);
  }
  // This is the fourth failure of the same request, and the repeats are used up.
  await answer(busy, BUSY);
  assert.equal((await first())?.state, 'failed');

  // Nothing is heard of it: the host is asked once what has become of it.
  await redraw();
  const [silent] = (await orders()) as [ImageLine];
  later(6 * MINUTE_MS);
  const [question] = (await orders()) as [ImageLine];
  // The question carries the whole order again and differs only in query_only, so it has the same
  // request_id and can't be mistaken for a new image.
  assert.deepEqual(question.payload, { ...silent.payload, query_only: true });
  // It is paid, but its picture isn't there yet. The service keeps it for a day.
  const missing: RoundImageResult = { state: 'unknown', error: '没有这张图片', not_found: false };
  await answer(question, missing);
  assert.equal((await first())?.state, 'unknown');
  // Even the consent to pay again is refused here, because the image may still come.
  await assert.rejects(redraw(true), /请先查询/);
  later(24 * 60 * MINUTE_MS);
  // The answer is the same as a day before, but now the waiting ends and the image counts as lost.
  await answer(((await orders()) as [ImageLine])[0], missing);
  assert.equal((await first())?.state, 'not_found');
  later(60 * MINUTE_MS);
  assert.deepEqual(await furtherOrders(), []);
  // Without again, a redraw of a lost image is refused, so that the seller knows it costs money
  // once more.
  await assert.rejects(redraw(), /再收一次/);

  // The seller pays once more. The lost image comes late, and then this one: both stay.
  await redraw(true);
  const [again] = (await orders()) as [ImageLine];
  // The slot is still empty, so the late image becomes the current one, although another request
  // has been made since.
  await deliver(silent);
  await deliver(again);
  // The second delivery adds no version, because addImage finds the request_id among the version
  // ids already.
  await deliver(again);
  const shown = (await state(plan_id)).images.links['link-1']?.slots[0];
  assert.equal(shown?.current_version_id, idOf(silent));
  assert.deepEqual(
    shown?.versions.map(({ version_id }) => version_id),
    [idOf(silent), idOf(again)],
  );
  // The image that was paid for again came second. It doesn't replace the current one, and the
  // notice tells the seller where to find it.
  assert.match(shown?.notice ?? '', /AI图后来也做好了/);
});

test('while the service is too busy or out of reach, no further images are ordered', async t => {
  const { orders, furtherOrders, answer, later } = await withRound(t, { components: ['images'] });
  const refused = await orders(3);
  // All three places are free after these answers, yet no other slot may use them while the
  // service can't take orders.
  for (const [index, line] of refused.entries()) await answer(line, index === 0 ? OFFLINE : BUSY);
  assert.deepEqual(await furtherOrders(), []);
  later(30_000);
  const again = await orders(3);
  // Whole payloads are compared, so the same requests leave again in the same order, with their
  // old ids.
  assert.deepEqual(
    again.map(({ payload }) => payload),
    refused.map(({ payload }) => payload),
  );
});

test('after a restart, each image under way is asked for, and one that has never left is ordered', async t => {
  const { root, orders, furtherOrders, answer, deliver, restart, state, plan_id } = await withRound(t, {
    components: ['images'],
  });
  const before = await orders(3);
  // The project folder gets another path here, which the reference paths of later lines have to
  // follow.
  await restart({}, `${root}-moved`);
  const [made, lost, waiting] = (await orders(3)) as [ImageLine, ImageLine, ImageLine];
  // Nobody knows whether these requests reached the service before the restart, so each is asked
  // about under its old id instead of being ordered again.
  assert.deepEqual(
    [made, lost, waiting].map(({ payload }) => [payload.request_id, payload.query_only]),
    before.map(({ payload }) => [payload.request_id, true]),
  );
  // Now it is certain that this request never left, so it may be ordered under the same id without
  // being paid twice.
  await answer(waiting, { state: 'failed_before_submit', error: '没有提交' });
  const [sent] = (await orders()) as [ImageLine];
  // The paths are compared apart from the rest, since they point into the moved folder now.
  const { reference_paths, ...same } = sent.payload;
  // The first payload has no query_only, so this would fail if the new line were another question.
  assert.partialDeepStrictEqual(before[2]?.payload, same);
  assert.ok(Object.values(reference_paths).every(path => existsSync(path)));
  // The first line has failed with the sidecar, too. Now that the request leaves, this says nothing any more.
  await answer(before[2] as ImageLine, { state: 'failed_before_submit', error: '没有提交' });
  await deliver(made);
  await answer(lost, { state: 'unknown', error: '没有找到', not_found: true });
  // The delivered image and the lost one free two places. The third still belongs to the request
  // that was ordered again.
  await orders(2);
  assert.deepEqual(await furtherOrders(), []);
  const slots = (await state(plan_id)).images.links['link-1']?.slots.slice(0, 3);
  assert.deepEqual(slots?.map(slotState), ['completed', 'not_found', 'generating']);
});

test('no simulation goes on with images that cost money, and no other start with simulated ones', async t => {
  const { orders, furtherOrders, restart, state, plan_id } = await withRound(t, { components: ['images'] });
  await orders(3);
  await restart({ VENDARA_IMAGE_SIMULATION: '1' });
  assert.deepEqual(await furtherOrders(), []);
  // While images are simulated, a round with real ones isn't there for its reader, either.
  await assert.rejects(state(plan_id), /已不存在/);
  await restart();
  // The round was only out of sight: its three requests leave again after a start without
  // simulation.
  await orders(3);
});

test('the seller lets images wait, gives them up, and goes on without paying for any of them twice', async t => {
  const round = await withRound(t, { components: ['images'] });
  const { act, orders, furtherOrders, answer, deliver, state, plan_id, link } = round;
  const flow = async () => (await state(plan_id)).images.links['link-1']?.scheduler.state;
  const open = await orders(3);
  // The pause holds back new orders only. The three open lines are with the host and are still
  // answered below.
  await act('v2_image', { ...link, operation: 'pause' });
  assert.equal(await flow(), 'paused');
  await deliver(open[0] as ImageLine);
  // A busy answer would have the request repeated later, and the delivery before it has freed a
  // place. Neither may lead to an order during the pause.
  await answer(open[1] as ImageLine, BUSY);
  assert.deepEqual(await furtherOrders(), []);

  await act('v2_image', { ...link, operation: 'stop' });
  // A first refusal is otherwise followed by a replacement. After the stop it must not be.
  await answer(open[2] as ImageLine, { state: 'failed', error: '内容不合规' });
  assert.deepEqual(await furtherOrders(), []);
  assert.equal(await flow(), 'idle');

  await act('v2_link_disable', link);
  // The request to generate is accepted for a disabled link, but nothing leaves before the link is
  // restored. A redraw of a single slot is refused outright.
  await act('v2_image', { ...link, operation: 'generate' });
  await assert.rejects(act('v2_image', { ...round.slot, operation: 'redraw' }), /已停用/);
  assert.deepEqual(await furtherOrders(), []);
  await act('v2_link_restore', link);
  const places = (await orders(3)).map(({ payload }) => payload.slot_id);
  // The first slot got its image during the pause and isn't ordered again. The busy and the
  // refused one have none, so they come first.
  assert.deepEqual(places, ['image-2', 'image-3', 'image-4']);
});

test('what the seller gives up while it is asked for is not ordered when it has never left', async t => {
  const { act, orders, furtherOrders, answer, restart, state, plan_id, link } = await withRound(t, {
    components: ['images'],
  });
  await orders(3);
  await restart();
  const asked = await orders(3);
  await act('v2_image', { ...link, operation: 'stop' });
  // Without the stop, this answer would turn each question into an order, as in the restart test.
  for (const line of asked) await answer(line, { state: 'failed_before_submit', error: '没有提交' });
  assert.deepEqual(await furtherOrders(), []);
  const { slots = [] } = (await state(plan_id)).images.links['link-1'] ?? {};
  assert.ok(slots.every(slot => slotState(slot) === 'stopped'));
});

test('the seller is asked about a lost image until another one is there', async t => {
  const round = await withRound(t);
  const { root, act, send, orders, answer, deliver, slot } = round;
  const redraw = (again?: true) => act('v2_image', { ...slot, operation: 'redraw', again });
  await redraw();
  const lost: RoundImageResult = { state: 'unknown', error: '没有找到', not_found: true };
  await answer((await orders())[0] as ImageLine, lost);
  const path = join(writeFiles(root, { 'own.png': png('own') }), 'own.png');
  // The seller's own picture fills the slot, but it doesn't settle what became of the lost one, so
  // the next redraw still needs the consent.
  await send({
    action: 'v2_image_manual_replace',
    ...slot,
    asset: { path, sha256: bytesDigest(png('own')) },
  });
  await assert.rejects(redraw(), /再收一次/);
  await redraw(true);
  await deliver((await orders())[0] as ImageLine);
  await act('v2_manual_changes', { ...slot, component: 'images', operation: 'save_and_adopt' });
  // The image that was paid for again has arrived, and withVersion has cleared the lost request of
  // the slot. A plain redraw is enough from now on.
  await redraw();
  await orders();
});

test('a new image waits until the seller takes it, and the one before stays', async t => {
  const round = await withRound(t);
  const { root, act, send, orders, answer, deliver, later, restart, state, plan_id, link, slot } = round;
  // The name decides the content, so two calls with the same name give the same picture. The
  // similarity reminders below rely on it.
  const file = (name: string) => {
    const path = join(writeFiles(join(root, 'own'), { [name]: png(name) }), name);
    return { path, sha256: bytesDigest(png(name)), mime: 'image/png' };
  };
  const replace = (slot_id: string, name: string) =>
    send({ action: 'v2_image_manual_replace', ...link, slot_id, asset: file(name) });
  const entry = async () => {
    const { images, manual_changes } = await state(plan_id);
    return { entry: images.links['link-1'], changes: manual_changes['link-1']?.images ?? [] };
  };
  const decide = (operation: 'save_and_adopt' | 'discard') =>
    act('v2_manual_changes', { ...slot, component: 'images', operation });

  // There is none yet: it is used at once.
  await replace('image-1', 'a.png');
  const [own] = (await entry()).entry?.slots[0]?.versions ?? [];
  assert.equal((await entry()).entry?.slots[0]?.current_version_id, own?.version_id);

  // An earlier pause says nothing about it: no other image waits, so nobody could end the pause.
  await act('v2_image', { ...link, operation: 'pause' });
  await act('v2_image', { ...slot, operation: 'redraw' });
  const [refused] = (await orders()) as [ImageLine];
  await answer(refused, { state: 'failed', error: '内容不合规' });
  const [line] = (await orders()) as [ImageLine];
  // An image in the making can be neither discarded nor adopted, and each refusal has its own
  // message.
  await assert.rejects(decide('discard'), /正在制作/);
  await assert.rejects(decide('save_and_adopt'), /还没有做好/);
  await deliver(line);
  const { changes, entry: unchanged } = await entry();
  // The finished image is only noted in the change, by its version_id, while the slot goes on
  // showing the seller's picture.
  assert.deepEqual(
    changes.map(({ version_id, request }) => [version_id, request.state]),
    [[line.payload.request_id, 'completed']],
  );
  assert.equal(unchanged?.slots[0]?.current_version_id, own?.version_id);
  await decide('discard');
  // Discarding drops the change, not the version, so the image that was paid for can still be
  // brought back.
  await act('v2_image', { ...slot, operation: 'restore_ai' });
  assert.equal((await entry()).entry?.slots[0]?.current_version_id, line.payload.request_id);

  // What was ordered before isn't lost when it is paid but can't be fetched for a while.
  await act('v2_image', { ...slot, operation: 'redraw' });
  const [paid] = (await orders()) as [ImageLine];
  // The seller's file takes the place of the open redraw, whose request is already with the host
  // and has to be followed further.
  await replace('image-1', 'b.png');
  const unfetched: RoundImageResult = { state: 'unknown', error: '下载失败', not_found: false };
  await answer(paid, unfetched);
  await restart();
  later(30_000);
  const [question] = (await orders()) as [ImageLine];
  assert.equal(question.payload.query_only, true);
  await deliver(question);
  // The four are a.png, the redraw that was discarded and restored, b.png, and the image fetched
  // late.
  assert.equal((await entry()).entry?.slots[0]?.versions.length, 4);
  // What is adopted is b.png and not the late image, as the reminders show: image-1 now equals the
  // b.png of image-2.
  await decide('save_and_adopt');
  const twin = await replace('image-2', 'b.png');
  const reminders = twin.state.images.links['link-1'].slots.map(
    (slot: { similarity_reminder: string }) => slot.similarity_reminder,
  );
  assert.deepEqual(reminders.slice(0, 3), ['和“链接 1”的图片2是同一张图', '和“链接 1”的图片1是同一张图', '']);
  // The list names an unknown slot and leaves out most of the known ones. The unknown one is
  // dropped, and the others follow behind in their former order, so ten remain.
  await act('v2_image', { ...link, operation: 'reorder', slot_order: ['image-3', 'gone', 'image-1'] });
  const { order } = (await act('v2_image', { ...link, slot_id: 'image-9', operation: 'set_first' })).state
    .images.links['link-1'];
  assert.deepEqual(order.slice(0, 4), ['image-9', 'image-3', 'image-1', 'image-2']);
  assert.equal(order.length, 10);

  const version_id = line.payload.request_id;
  // This version isn't the current one any more, and still has a thumbnail.
  const { data_url } = await act('v2_thumbnail', { ...slot, version_id });
  assert.match(data_url, /^data:image\/jpeg;base64,/);
});
