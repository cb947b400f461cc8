/*
 * Replaces the detail image of a finished set three times and follows each decision through its
 * checks. The first picture passes but the set doesn't, the second fails its own check, and the
 * check of the third breaks off. Each decision names the hash of the picture it replaces, so d2
 * builds on d1 and d3 on d2. The counts show that of all this only one newly generated image is
 * paid for. At the end the last picture has to reach both the accepted assets and the next plan.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import type { ImageReplacement } from '../../../contract/images/decisions.ts';
import type { ConnectorPlanView } from '../../../contract/images/making.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { openOrderedImages } from '../test-images.ts';

const IMAGE_REVIEW = 'builder.sop_single_image_review';
const SET_REVIEW = 'builder.sop_image_review';

test('a detail image that was made elsewhere takes the place of one, and only it and the set are checked', async t => {
  const product = await openOrderedImages(t);
  const { images, open, finish, root, read, act, order, orderSkus, script, sent, questions } = product;
  // Sixteen SKUs bring the set to 19 images, the one size that replaceImage takes.
  const wish = await orderSkus(16);
  const suites = open();
  let plan = await finish(suites, await suites.plan(wish));
  assert.deepEqual([plan.state, plan.slots.length], ['ready', 19], plan.error);
  const { asset, id: slot_id } = plan.slots.find(({ kind }) => kind === 'detail') ?? assert.fail();
  const { width = 0, height = 0, sha256: expected_old_sha256 = '' } = asset ?? {};

  // Pictures have exactly the size of the old asset unless a test asks for more width, because a
  // single pixel of difference is refused.
  const draw = (background: string, wider = 0) =>
    sharp({ create: { width: width + wider, height, channels: 3, background } })
      .png()
      .toBuffer();
  const store = async (source_path: string, picture: Buffer): Promise<Partial<ImageReplacement>> => {
    writeFileSync(join(root, source_path), picture);
    return { source_path, new_sha256: bytesDigest(picture) };
  };
  const better = await draw('#484');
  // The ending in capitals is deliberate: it is compared in lower case.
  const good = await store('better.PNG', better);
  // Later spreads win, so changes can override any field. The plan is read at the time of the
  // call, so its current approval_digest goes along, which each replacement renews.
  const decide = (changes: Partial<ImageReplacement>) => {
    const texts = {
      copy: '加厚塑料',
      scene: '材质近景',
      evidence: '设计师核对过',
      ai_label_evidence: '右下角',
    };
    const decision = { decision_id: 'd1', slot_id, expected_old_sha256, ...texts, ...good, ...changes };
    const { id: plan_id, approval_digest } = plan;
    return suites.run({ plan_id, approval_digest, local_replacement: decision as ImageReplacement });
  };

  const outside = mkdtempSync(join(tmpdir(), 'vendara-'));
  t.after(() => rmSync(outside, { recursive: true }));
  writeFileSync(join(outside, 'better.png'), better);
  // By its name the linked file lies in the project. Only its real path shows that it lies
  // outside.
  symlinkSync(outside, join(root, 'linked'));
  // A PNG chunk begins with four bytes of length before its type, so the chunk starts four bytes
  // ahead of the letters IDAT.
  const frame = better.indexOf('IDAT') - 4;
  // An acTL chunk before the image data marks a PNG as animated. That is checked before decoding,
  // so this file needn't be a picture that decodes.
  const animated = Buffer.concat([
    better.subarray(0, frame),
    Buffer.from('\0\0\0\0acTL'),
    better.subarray(frame),
  ]);
  const main = plan.slots[0];
  const refused: [Partial<ImageReplacement>, RegExp][] = [
    [await store('wide.png', await draw('#484', 1)), /尺寸与目标槽不一致/],
    [{ source_path: 'linked/better.png' }, /必须位于项目根目录内/],
    [await store('moving.png', animated), /静态的PNG/],
    [{ new_sha256: expected_old_sha256 }, /哈希不一致/],
    [{ slot_id: main?.id, expected_old_sha256: main?.asset?.sha256 }, /已有详情槽/],
    [{ copy: ' ' }, /缺少图片文字/],
  ];
  // Every refusal comes before the plan is changed, so afterwards the plan has to be equal in all
  // its fields.
  for (const [changes, message] of refused) await assert.rejects(decide(changes), { message });
  assert.deepEqual(await suites.status({ plan_id: plan.id }), plan);

  const count = () => [images.requests.images.length, sent(IMAGE_REVIEW), sent(SET_REVIEW), questions.length];
  const [paid = 0, checks = 0, sets = 0, asked = 0] = count();
  // The set doesn't fit any more. The seller hasn't agreed to pay for another image.
  const odd = {
    passed: false,
    failed_slot_ids: [main?.id],
    issues: ['风格不同'],
    observed: { verdict: 'fail' },
  };
  script({ rules: [{ type: SET_REVIEW, do: 'merge', result: odd }] });
  plan = await decide({});
  // One check of the new image and one of the set, but no generated image and no question to the
  // seller.
  assert.deepEqual(count(), [paid, checks + 1, sets + 1, asked]);
  assert.deepEqual([plan.state, plan.local_replacements?.[0]?.status], ['paused', 'manual_review']);
  // The same decision again changes nothing.
  assert.deepEqual(await decide({}), plan);
  // The id d1 is stored with its texts, so the same id with another copy is refused and not taken
  // as a repetition.
  await assert.rejects(decide({ copy: '其他' }), /已用于其他内容/);

  plan = await finish(suites, plan);
  // The one image paid for is the main image, which the set check had named.
  assert.deepEqual([plan.state, images.requests.images.length], ['ready', paid + 1], plan.error);
  assert.equal(plan.local_replacements?.[0]?.status, 'completed');

  // A picture that fails is kept, and no other is paid for. A better one can take its place.
  const worse = await store('worse.png', await draw('#844'));
  script({ rules: [{ type: IMAGE_REVIEW, do: 'merge', result: { passed: false }, times: 1 }] });
  plan = await decide({ ...worse, decision_id: 'd2', expected_old_sha256: good.new_sha256 });
  assert.deepEqual([plan.state, plan.local_replacements?.[1]?.status], ['paused', 'manual_review']);
  assert.match(plan.error, /^第 3 张没有通过检查。继续做图会重做/);
  assert.equal(images.requests.images.length, paid + 1);
  // Nobody knows how the next check ends, and a person decides.
  script({ rules: [{ type: IMAGE_REVIEW, do: 'error', times: 1 }] });
  const best = await store('best.png', await draw('#448'));
  const last = { ...best, decision_id: 'd3', expected_old_sha256: worse.new_sha256 };
  // The call fails during the check, when the replacement is already stored. So the plan is read
  // again, and its unsettled check has to be decided first.
  await assert.rejects(decide(last));
  plan = (await suites.status({ plan_id: plan.id })) as ConnectorPlanView;
  assert.equal(plan.state, 'uncertain');
  await assert.rejects(decide({ ...worse, decision_id: 'd4' }), /需人工核对/);
  const { call_id = '' } = plan.slots.find(({ id }) => id === slot_id)?.unsettled ?? {};
  // Only the check is repeated, so the number of generated images stays at one more than before.
  plan = await suites.settle({ plan_id: plan.id, slot_id, call_id, settlement: 'review_again' });
  plan = await finish(suites, plan);
  assert.deepEqual([plan.state, images.requests.images.length], ['ready', paid + 1], plan.error);
  assert.equal(plan.local_replacements?.[2]?.status, 'completed');

  // The listing gets it, and so does the next plan when the product changes.
  const { assets } = await suites.accept({ plan_id: plan.id, visual_confirmed: true });
  const [detail] = assets.filter(({ category }) => category === 'detail');
  assert.equal(detail?.sha256, best.new_sha256);
  const { form } = await read();
  await act('save', { form: { ...form, skus: form.skus?.slice(1) } });
  const next = await suites.plan(await order());
  // The changed SKUs lead to a new plan, but the detail image in it is still the one made
  // elsewhere.
  assert.equal(next.slots.find(({ kind }) => kind === 'detail')?.asset?.sha256, best.new_sha256);
});
