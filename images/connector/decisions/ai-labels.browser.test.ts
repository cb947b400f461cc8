/*
 * Follows the marks on SKU images from refused wishes through drawing and the second check to the
 * next plan. The finished plan is first rewritten in its store, so that its SKU images look as if
 * a service had made them by a task. The wishes that must fail come before the one that works, on
 * the same plan, so its success also shows that they left no mark behind. Counters of checks and
 * questions show what the marking costs.
 */
import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import type { LabelRect } from '../../../contract/images/decisions.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { fileName, ORIGINALS } from '../image-files.ts';
import type { ConnectorSlot } from '../plan-fields.ts';
import { openPlans } from '../stored-plans.ts';
import { orderImages } from '../test-images.ts';

test('SKU images get a mark that says that AI has made them, and are checked again with it', async t => {
  const { open, wish, finish, act, order, root, folder, sent, questions } = await orderImages(t, {
    drawn: true,
  });
  let suites = open();
  const { id: plan_id, slots } = await finish(suites, await suites.plan(wish));
  await suites.close();

  // No service that makes images by tasks can be used yet, so the record says that one did.
  const plans = await openPlans(join(root, 'runtime'));
  // Marking compares the original on disk with `original_sha256`, so the record alone isn't
  // enough: the delivered picture is copied to where the original is expected, and its digest is
  // noted for both.
  const byTask = (slot: ConnectorSlot): ConnectorSlot => {
    if (slot.kind !== 'sku' || !slot.asset) return slot;
    const { path, sha256: original_sha256 } = slot.asset;
    const original = join(folder, ORIGINALS, `${fileName(slot.id)}.png`);
    mkdirSync(dirname(original), { recursive: true });
    copyFileSync(join(folder, path), original);
    const production = { method: 'provider_full_generation' };
    return { ...slot, production, task_id: 'task-1', asset: { ...slot.asset, original_sha256 } };
  };
  // The store is opened directly while the suites are closed, and closed again before they reopen
  // and read the change.
  await plans.change(plan_id, ({ slots }) => ({ slots: slots.map(byTask) }));
  await plans.close();
  suites = open();
  const skus = slots.filter(({ kind }) => kind === 'sku');
  const rect: LabelRect = { x: 30, y: 30, width: 150, height: 58 };
  const items = skus.map(({ id: slot_id, asset }) => ({
    slot_id,
    expected_sha256: asset?.sha256 ?? '',
    rect,
  }));

  const [first, second] = items as [(typeof items)[number], (typeof items)[number]];
  // Each wish breaks one rule. In the third, the first item is fine and still nothing is marked.
  // The two places differ in why they fail: one ends at 900 + 150 = 1050 and 960 + 58 = 1018 and
  // is no valid place, the other ends at 1010 and 1008 and is refused for covering the service's
  // own mark.
  const refused: [typeof items, RegExp][] = [
    [[], /槽位参数无效/],
    [[first, first], /槽位参数无效/],
    [[first, { ...second, expected_sha256: '' }], /有变化/],
    [[{ ...first, rect: { ...rect, x: 900, y: 960 } }], /位置或尺寸无效/],
    [[{ ...first, rect: { ...rect, x: 860, y: 950 } }], /不能遮住/],
    [[{ ...first, slot_id: slots[0]?.id ?? '' }], /只有/],
  ];
  for (const [items, message] of refused) await assert.rejects(suites.label({ plan_id, items }), { message });
  await assert.rejects(suites.reviewLabels(plan_id), /请先为全部SKU/);

  const asked = questions.length;
  const checks = sent('builder.sop_single_image_review');
  const marked = await suites.label({ plan_id, items });
  assert.equal(marked.state, 'paused');
  const { asset } = marked.slots.find(({ id }) => id === first.slot_id) ?? assert.fail();
  const picture = readFileSync(join(folder, asset?.path ?? ''));
  assert.equal(bytesDigest(picture), asset?.sha256);
  assert.equal(asset?.auxiliary_label?.base_sha256, first.expected_sha256);
  const part = { left: 30, top: 30, width: 150, height: 58 };
  // Reads just the marked part in grey. Its corner has to be pure white and some pixel pure black,
  // so both background and text were drawn at this place.
  const { data } = await sharp(picture).extract(part).greyscale().raw().toBuffer({ resolveWithObject: true });
  assert.deepEqual([data[0], data.includes(0)], [255, true]);
  // The digests in these items are out of date by now, but the existing mark is looked at first
  // and gives the message.
  await assert.rejects(suites.label({ plan_id, items }), /禁止重复覆盖/);

  await suites.reviewLabels(plan_id);
  const { state, error } = await suites.stopped(plan_id);
  assert.equal(state, 'ready', error);
  // Only the marked images are checked again, one check each, and the seller isn't asked about it.
  assert.equal(sent('builder.sop_single_image_review'), checks + skus.length);
  assert.equal(questions.length, asked);

  // The next plan has them as they are, and can mark further ones.
  await act('save', { data: { name: '另一个名称' } });
  const next = await suites.plan(await order());
  assert.notEqual(next.id, plan_id);
  // The task has to come along with the mark, since an image without a task can't be marked.
  const known = next.slots.flatMap(({ kind, asset, task_id }) =>
    kind === 'sku' ? [[asset?.auxiliary_label?.text, task_id]] : [],
  );
  assert.deepEqual(known, [
    ['AI生成', 'task-1'],
    ['AI生成', 'task-1'],
  ]);
});
