import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ConnectorPlanView } from '../../contract/images/making.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { testPhoto } from '../../workbench/preparation/files/test-photos.ts';
import { openPlans } from './stored-plans.ts';
import { openOrderedImages } from './test-images.ts';

test('accepted images stand in the listing once, whatever becomes of the answer', async t => {
  const { images, open, wish, finish, folder, read, script, sent, act, order } = await openOrderedImages(t);
  let suites = open();
  const accept = (plan_id: string) => suites.accept({ plan_id, visual_confirmed: true });
  const planned = await suites.plan(wish);
  await assert.rejects(accept(planned.id), /请核对所有实际图片/);
  const { id, slots } = await finish(suites, planned);
  await assert.rejects(suites.accept({ plan_id: id } as never), /请核对所有实际图片/);

  // Somebody has edited a file. The seller looks at the image again that has passed.
  const file = join(folder, slots[1]?.asset?.path ?? '');
  const image = readFileSync(file);
  writeFileSync(file, 'another picture');
  await assert.rejects(accept(id), /^Error: 第 2 张图片的文件被改动/);
  assert.deepEqual(readFileSync(file), image);

  // The listing can't take them now. The plan stays as it was.
  script({ rules: [{ type: 'builder.import_folder', do: 'error', message: '素材目录不可用', times: 2 }] });
  await assert.rejects(accept(id), /素材目录不可用/);
  assert.equal((await suites.stopped(id)).state, 'ready');

  // The answer of the sidecar is lost after the images have arrived.
  script({ rules: [{ type: 'builder.import_folder', do: 'exit_after' }] });
  await accept(id).catch(() => {});
  await suites.close();
  suites = open();
  assert.equal((await suites.stopped(id)).state, 'accepted');
  const imported = sent('builder.import_folder');
  const product = await accept(id);
  assert.equal(sent('builder.import_folder'), imported);
  const main = product.assets.filter(({ category }) => category === 'main');
  assert.deepEqual(
    main.map(({ sha256 }) => sha256),
    slots.flatMap(({ kind, asset }) => (kind === 'main' ? (asset?.sha256 ?? '') : [])),
  );
  const { skus = [] } = product.form;
  assert.equal(new Set(skus.map(({ image }) => image)).size, skus.length);

  // One changed SKU pays for one image.
  const paid = images.requests.images.length;
  const { form } = await read();
  const [first, ...others] = form.skus ?? [];
  await act('save', { form: { ...form, skus: [{ ...first, value1: '墨绿色' }, ...others] } });
  const next = await suites.plan(await order());
  const missing = next.slots.filter(({ asset }) => !asset);
  assert.deepEqual(
    missing.map(({ kind, sku_ids }) => [kind, sku_ids]),
    [['sku', [first?.id]]],
  );
  const done = (await finish(suites, next)) as ConnectorPlanView;
  assert.deepEqual([done.state, images.requests.images.length], ['ready', paid + 1], done.error);
  // The seller clicks again, since it takes long.
  const [renewed] = await Promise.all([accept(done.id), accept(done.id)]);
  const { asset } = done.slots.find(({ sku_ids }) => sku_ids.includes(first?.id ?? '')) ?? {};
  const [changed] = renewed.form.skus ?? [];
  assert.equal(renewed.assets.find(({ id }) => id === changed?.image)?.sha256, asset?.sha256);
  assert.equal(bytesDigest(readFileSync(file)), slots[1]?.asset?.sha256);

  // Without one of the SKUs, nothing else has changed.
  await act('save', { form: { ...(await read()).form, skus: others } });
  const rest = await suites.plan(await order());
  assert.ok(rest.slots.every(({ asset }) => asset));
});

test('images on their way into the listing are not made again, and are as before when it has refused them', async t => {
  const { open, wish, finish, root, store, questions } = await openOrderedImages(t);
  let suites = open();
  const done = await finish(suites, await suites.plan(wish));
  await suites.close();
  // Another program holds the files back, for example.
  const plans = await openPlans(join(root, 'runtime'));
  await plans.change(done.id, { receipt: { id: 'r1', at: done.created_at } });
  await plans.close();
  await store({ pending_receipt: { input: {} } });
  suites = open();
  const [{ id, asset } = assert.fail()] = done.slots;
  const again = () => finish(suites, done, [{ id, asset_sha256: asset?.sha256 ?? '', reason: '太暗' }]);
  const asked = questions.length;
  await assert.rejects(again(), /正在放进商品/);
  assert.equal(questions.length, asked);
  await store({ pending_receipt: undefined });
  assert.equal((await again()).state, 'ready');
});

test('finished images stay when the seller adds a photo, plans others and confirms the product', async t => {
  const { open, wish, finish, act, adopt, attachNew, read } = await openOrderedImages(t);
  const suites = open();
  const { id: plan_id } = await finish(suites, await suites.plan(wish));
  await suites.accept({ plan_id, visual_confirmed: true });
  const { data } = await testPhoto('细节.png');
  await attachNew({ '细节.png': Buffer.from(data, 'base64') });
  await act('image_workbench', { operation: 'create' });
  const isAccepted = async () => (await read()).preparation.image_layers?.output.state === 'accepted';
  await act('confirm');
  assert.ok(await isAccepted());
  for (const turn of ['the images alone were adopted before', 'a whole listing was']) {
    const { form } = await read();
    await act('save', { form: { ...form, title: [...(form.title ?? '')].toReversed().join('') } });
    await adopt({}, 'listing_prepare');
    assert.ok(await isAccepted(), turn);
  }
});
