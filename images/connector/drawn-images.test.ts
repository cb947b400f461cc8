/*
 * Takes orders of locally drawn images from the plan to the accepted assets. Both tests get their
 * surroundings from `orderImages`, then `suites.plan` gives a plan, `finish` brings it to `ready`,
 * and `accept` returns its assets. The first test then changes a SKU and plans again, while the
 * second gives its order saved store styles.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { targetStores } from '../../contract/drafts.ts';
import { DEFAULT_VISUAL } from '../../contract/store-styles.ts';
import { orderImages } from '../../host/sop-api/test-images.ts';
import { createRegistry } from '../local/sop-store-style.ts';

const EVIDENCE = { evidence: '逐张核对过', ai_label_evidence: '没有使用AI生成' };

test('images that templates draw cost only their checks, and stand in the listing like all others', async t => {
  const { open, wish, finish, questions, sent, act, read, order } = await orderImages(t, { drawn: true });
  const suites = open();
  const plan = await suites.plan(wish);
  // Nothing is paid, and the first number of checks equals the number of images, so each image
  // costs one.
  assert.deepEqual(
    [plan.state, plan.next_run.paid, plan.next_run.checks[0]],
    ['planned', [0, 0], plan.total],
  );
  const done = await finish(suites, plan);
  assert.equal(done.state, 'ready', done.error);
  assert.match(questions.at(-1)?.detail ?? '', /本机绘制 11 张\n不付费做图/);
  assert.equal(sent('builder.sop_single_image_review'), plan.total);

  // The product would refuse any other picture in its place.
  const { id: plan_id, approval_digest, slots } = done;
  const { id: slot_id, asset } = slots.find(({ kind }) => kind === 'detail') ?? assert.fail();
  const texts = { copy: '文字', scene: '场景', evidence: '依据', ai_label_evidence: '没有' };
  // The old digest is that of the present image, and the pattern below ties the refusal to the
  // drawing by templates, so a stale digest can't pass for it.
  const digests = { expected_old_sha256: asset?.sha256 ?? '', new_sha256: 'a'.repeat(64) };
  const local_replacement = { decision_id: 'd1', slot_id, source_path: 'a.png', ...digests, ...texts };
  await assert.rejects(suites.run({ plan_id, approval_digest, local_replacement }), /模板绘制/);

  const accepted = { plan_id: done.id, visual_confirmed: true } as const;
  await assert.rejects(suites.accept(accepted), /请填写你核对了什么/);
  const { assets } = await suites.accept({ ...accepted, ...EVIDENCE });
  assert.equal(assets.length, plan.total);

  // Only what has changed is drawn and checked again.
  const { form } = await read();
  const [first, ...others] = form?.skus ?? [];
  await act('save', { form: { ...form, skus: [{ ...first, value1: '墨绿色' }, ...others] } });
  const next = await suites.plan(await order());
  // Slots that kept their asset drop out here. What remains is one slot, with the id of the
  // recoloured SKU alone.
  assert.deepEqual(
    next.slots.flatMap(({ asset, sku_ids }) => (asset ? [] : [sku_ids])),
    [[first?.id]],
  );
});

test('images follow the style of their stores, and are delivered with the proof of it', async t => {
  const { open, finish, read, root, order } = await orderImages(t, { drawn: true });
  const { form } = await read();
  const visual = { ...DEFAULT_VISUAL, background: '#f5f5f5' } as const;
  const registry = createRegistry({ root });
  // The registry works on the same `root` as the order. The saves run side by side, and
  // `Promise.all` waits for them before the order is made.
  const saved = targetStores(form ?? {}).map(store_id =>
    registry.save({ store_id, base_revision: 0, visual, evidence: '已核对' }),
  );
  const suites = open();
  const plan = await finish(
    suites,
    await suites.plan(await order({ style_profiles: await Promise.all(saved) })),
  );
  assert.equal(plan.state, 'ready', plan.error);
  // A slot without an asset or without a style review gives undefined, which fails this as well.
  assert.ok(plan.slots.every(({ asset }) => asset?.style_review?.passed));
  const { assets } = await suites.accept({ plan_id: plan.id, visual_confirmed: true, ...EVIDENCE });
  assert.equal(assets.length, plan.total);
});
