/*
 * Fills a draft with a marketplace product in two steps, against local sites that serve the
 * pictures. A preview hands out a token, and applying it replaces the product's content in the
 * draft while stores and publish date stay. The tests cover what is replaced, when a token is
 * refused, and that a failed or overtaken attempt leaves the draft and its files as they were. The
 * sites are shared by all tests, so a test that changes their answers has to reset them.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, type TestContext, test } from 'node:test';
import type { Goods } from '../../contract/products/marketplace-product.ts';
import { openSites, type Sites } from '../../tests/setup/sites/index.ts';
import { sampleProducts } from '../../tests/setup/sites/products.ts';
import { writeScript } from '../test-process.ts';
import { FORM, imagesOf, STORES, TODAY, withDraft } from './test-draft.ts';

let sites: Sites;
before(async () => {
  sites = await openSites();
});
after(() => sites.close());

/**
 * Turns the SKU ids of the first sample product into strings and leaves its other fields as they
 * are.
 */
function storageBox(): Goods {
  const [{ skus = [], ...product } = {}] = sampleProducts();
  return { ...product, skus: skus.map(sku => ({ ...sku, skuId: `${sku.skuId}` })) } as Goods;
}

/** A listing with content of its own, and a preview of another product for it. */
async function withPreview(t: TestContext) {
  const { root, sidecar, id, draft } = await withDraft(t);
  const form = {
    ...FORM,
    qualifications: [{ name: '质检报告', image: 'img0002' }],
    store_overrides: { recstore01: { 红: { price: 1 } } },
  };
  const preview = await sidecar.invoke('builder.link_preview', {
    id,
    revision: draft.revision,
    goods: storageBox(),
  });
  // This save comes after the preview, so the token has to outlive a change of the draft. The
  // consent carries the new revision, not the one that the preview was made with.
  const saved = await sidecar.invoke('builder.save', { id, revision: draft.revision, form });
  const consent = { id, revision: saved.revision, token: preview.token, confirm: true } as const;
  const files = () => readdirSync(join(root, 'runtime/task-builder', id));
  return { root, sidecar, id, preview, saved, consent, files };
}

test('a product takes the place of another one, and stores and publish date stay', async t => {
  const { root, sidecar, preview, saved, consent } = await withPreview(t);
  const filled = await sidecar.invoke('builder.link_apply', consent);
  const { form, assets } = filled;
  assert.deepEqual([form.title, form.category1, form.spec2], [preview.form.title, '', '尺寸']);
  assert.deepEqual([form.store_ids, form.publish_date], [STORES, TODAY]);
  // Both belonged to the product that was replaced: the qualification pointed to one of its
  // images, and the store price to one of its SKUs.
  assert.deepEqual([form.qualifications, form.store_overrides], [[], {}]);
  assert.deepEqual([filled.source_goods_id, filled.source_attributes], ['582914407315', form.attributes]);
  assert.deepEqual(
    assets.map(({ name }) => name),
    [
      ...[1, 2, 3, 4, 5].map(number => `主图${number}.jpg`),
      ...['SKU图1.jpg', 'SKU图2.jpg', '详情图1.jpg', '详情图2.jpg', '详情图3.jpg'],
    ],
  );
  // Compares the contents of the files, not their names: ten different pictures have to arrive for
  // ten assets.
  assert.equal(new Set(imagesOf(root, filled).map(String)).size, assets.length);
  const [white, blue] = assets.filter(({ category }) => category === 'sku').map(({ id }) => id);
  // Two colours with three prices each make six SKUs, and the three of one colour share one image.
  assert.deepEqual(
    form.skus?.map(({ value1, price, image }) => [value1, price, image]),
    [
      ...[19.9, 25.9, 29.9].map(price => ['奶油白', price, white]),
      ...[19.9, 25.9, 29.9].map(price => ['雾霾蓝', price, blue]),
    ],
  );

  // The same product keeps the category that it has got, here and in other drafts.
  const { category1, category2, category3 } = saved.form;
  const { id, revision } = filled;
  await sidecar.invoke('builder.save', { id, revision, form: { ...form, category1, category2, category3 } });
  const copy = await sidecar.invoke('builder.create', { copy_id: id });
  assert.deepEqual([copy.source_goods_id, copy.source_attributes], ['582914407315', form.attributes]);
  // A category that the marketplace doesn't have is passed over, although it is newer.
  await sidecar.invoke('builder.save', { ...copy, form: { ...copy.form, category3: '百宝箱' } });
  const other = await sidecar.invoke('builder.create', {});
  const again = await sidecar.invoke('builder.link_preview', { ...other, goods: storageBox() });
  // The draft copied last holds 百宝箱, which is no category, so the suggestion comes from the filled
  // draft that was saved before it.
  assert.deepEqual([again.form.category1, again.form.category3], [category1, category3]);

  const skus = Array.from({ length: 101 }, () => ({}));
  const large = { ...other, goods: { ...storageBox(), skus } };
  await assert.rejects(sidecar.invoke('builder.link_preview', large), /有 101 个SKU，一个商品最多 100 个/);

  // The token was given for another draft. The revision is right, as the save above raised it by
  // one, so the token is the reason for the refusal.
  const elsewhere = { ...consent, revision: revision + 1, token: again.token };
  await assert.rejects(sidecar.invoke('builder.link_apply', elsewhere), /请重新读取商品/);
  writeScript(root, { now: `${TODAY}T13:01:00Z` });
  // Here the token goes with its own draft, and what stands against it is the clock that was moved
  // on.
  const late = { ...elsewhere, id: other.id, revision: 1 };
  await assert.rejects(sidecar.invoke('builder.link_apply', late), /请重新读取商品/);
});

test('pictures that are gone hold up a listing only until the seller knows of them', async t => {
  const { sidecar, id, saved, consent, files } = await withPreview(t);
  const before = files();
  const stays = async () => {
    assert.deepEqual(await sidecar.invoke('builder.get', { id }), saved);
    assert.deepEqual(files(), before);
  };
  // Without a connection, a listing must never lose its images, however often the seller tries.
  const refuses = async () => {
    // Two attempts, because a second one may leave out pictures that are known to be gone. A
    // failed connection must not count as such knowledge.
    for (const _ of [1, 2]) await assert.rejects(sidecar.invoke('builder.link_apply', consent), /请检查网络/);
    await stays();
  };
  const connect = sites.disconnect();
  await refuses();
  connect();

  t.after(() => {
    sites.answer = () => undefined;
  });
  // The same holds when the site turns away everybody who asks too much.
  sites.answer = () => ({ status: 403 });
  await refuses();
  // One picture is missing, and another address answers with a page instead of an image. Both are
  // final, unlike the refusals above.
  sites.answer = ({ pathname }) => {
    if (decodeURIComponent(pathname).endsWith('主图2.jpg')) return { status: 404 };
    return decodeURIComponent(pathname).endsWith('雾霾蓝.jpg') ? '<html>' : undefined;
  };
  const reasons = ['“主图2”已不在商品网站上', '“SKU图2”不是图片，或者已损坏，请换一张'];
  await assert.rejects(sidecar.invoke('builder.link_apply', consent), {
    message: `${reasons.join('；')}。商品资料没有更改。再次填入时，仍不能用的图片不会带入`,
  });
  await stays();
  // The same consent now goes through, since the seller has been told. Of ten pictures eight are
  // left, and the last SKU, a blue one, has an empty image because its picture was left out.
  const { assets, form, left_out } = await sidecar.invoke('builder.link_apply', consent);
  assert.deepEqual([assets.length, form.skus?.at(-1)?.image, left_out], [8, '', reasons]);
});

test('a listing that is changed while its new pictures arrive stays as the seller has left it', async t => {
  const { sidecar, id, saved, consent, files } = await withPreview(t);
  const before = files();
  // These two promises fix the order: asked tells that the first picture was requested, and
  // changed holds back the answer until the edit is saved.
  const asked = Promise.withResolvers<void>();
  const changed = Promise.withResolvers<void>();
  t.after(() => {
    sites.answer = () => undefined;
  });
  sites.answer = async () => {
    asked.resolve();
    await changed.promise;
    return undefined;
  };
  const filling = sidecar.invoke('builder.link_apply', consent);
  await asked.promise;
  const { revision, form } = saved;
  const edited = await sidecar.invoke('builder.save', { id, revision, form: { ...form, title: '新标题' } });
  changed.resolve();
  // The edit has raised the revision, so the filling fails when it gets its pictures, and none of
  // them may stay behind in the folder.
  await assert.rejects(filling, /资料版本冲突/);
  assert.deepEqual(await sidecar.invoke('builder.get', { id }), edited);
  assert.deepEqual(files(), before);
});
