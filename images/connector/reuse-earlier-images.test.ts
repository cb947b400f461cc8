/*
 * Takes one product through several plans in a row and looks at how many images were requested
 * from the service. Each test saves a change to the listing, orders and plans again, and finishes
 * that plan, while `takeOverImages` decides which pictures come along from earlier plans. The
 * length of `images.requests.images` shows whether a picture was ordered twice. The steps build on
 * each other: a plan finds what the ones before it have left, so their order matters.
 */
import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ConnectorPlanView } from '../../contract/images/making.ts';
import { MODEL_BUSY } from '../../contract/recognized-messages.ts';
import { requestFolder } from '../../workbench/preparation/files/job-files.ts';
import { openOrderedImages } from './test-images.ts';

test('a changed product waits for the images of its last plan, and does not pay for them again', async t => {
  const { images, open, wish, finish, read, act, order, script, sent } = await openOrderedImages(t);
  const suites = open();
  const { id: plan_id, approval_digest, total } = await suites.plan(wish);
  // The model that checks the set is busy with other products.
  script({ rules: [{ type: 'builder.sop_image_review', do: 'error', message: MODEL_BUSY }] });
  await suites.run({ plan_id, approval_digest });
  while (sent('builder.sop_image_review') === 0) await new Promise(resolve => setTimeout(resolve, 20));

  // Changes `value1` of the first SKU alone. Pictures that don't depend on it keep their content
  // digest, and `findSame` matches by that.
  async function planWith(value1: string) {
    const { form } = await read();
    const [first, ...others] = form.skus ?? [];
    await act('save', { form: { ...form, skus: [{ ...first, value1 }, ...others] } });
    return suites.plan(await order());
  }
  const next = await planWith('墨绿色');
  // `takeOverImages` leaves out plans in state `working`, so going on here would pay for the same
  // pictures a second time.
  await assert.rejects(finish(suites, next), /还在按原来的规划制作/);
  await suites.stopped(plan_id);
  script({ rules: [] });
  const done: ConnectorPlanView = await finish(suites, next);
  // `total` images for the first plan and one for the SKU whose value has changed. The others were
  // taken over.
  assert.deepEqual([done.state, images.requests.images.length], ['ready', total + 1], done.error);

  // The seller sends an image back that two plans have, and gets no other one yet.
  const [{ id, asset } = assert.fail()] = done.slots;
  images.next('images', { status: 400 });
  await finish(suites, done, [{ id, asset_sha256: asset?.sha256 ?? '', reason: '太暗' }]);
  const last = await planWith('深蓝色');
  const missing = last.slots.filter(slot => !slot.asset).map(slot => slot.id);
  // In the order of the slots. The first image was sent back, so `findSame` doesn't reach past it
  // to an older plan that still has it, and the SKU's picture has got a new digest again.
  assert.deepEqual(missing, [id, done.slots.find(({ kind }) => kind === 'sku')?.id]);
});

test('the next plans know what a person has said of a call, and which plan has paid for an image', async t => {
  const { images, open, wish, finish, settle, questions, root, act, order } = await openOrderedImages(t);
  const suites = open();
  const rename = async (name: string) => {
    await act('save', { data: { name } });
    return suites.plan(await order());
  };
  images.next('images', 'break-off');
  await settle(suites, await finish(suites, await suites.plan(wish)));
  const second = await finish(suites, await rename('第二个名称'));
  assert.match(questions.at(-1)?.detail ?? '', /其中 1 张以前发送过请求，可能重复扣费/);
  assert.deepEqual([second.state, second.paid_images], ['ready', second.total], second.error);
  // Now that the image is there, the settled call has nothing to do with another one.
  const [settled = assert.fail()] = second.slots;
  images.next('images', { status: 400 });
  const again = { id: settled.id, asset_sha256: settled.asset?.sha256 ?? '', reason: '太暗' };
  const refused = await finish(suites, second, [again]);
  assert.deepEqual([refused.state, refused.slots[0]?.asset], ['paused', null], refused.error);
  assert.equal((await finish(suites, refused)).state, 'ready');
  assert.doesNotMatch(questions.at(-1)?.detail ?? '', /重复扣费/);

  // The third plan has an image made again. The file is lost before the next one takes it over.
  const taken = await rename('第三个名称');
  const [{ id, asset } = assert.fail()] = taken.slots;
  const rejected = { id, asset_sha256: asset?.sha256 ?? '', reason: '太暗' };
  const third = await finish(suites, taken, [rejected]);
  assert.equal(third.state, 'ready', third.error);
  const folder = requestFolder(root, third.job_id, third.request_id);
  // With the file gone, `imageFrom` finds no matching digest. The slot has an attempt, so it is
  // handed on as `received` without an asset: its picture is fetched, not ordered again.
  rmSync(join(folder, third.slots[0]?.asset?.path ?? ''));
  const paid = images.requests.images.length;
  const last = await finish(suites, await rename('第四个名称'));
  assert.deepEqual(
    [last.state, last.paid_images, images.requests.images.length],
    ['ready', 0, paid],
    last.error,
  );
});
