/*
 * Runs the photo actions against a fake backend on `window` and checks what the attachments say
 * afterwards. `open` puts the fake in place, creates the product and reads it. The actions then
 * send their requests to the fake, which changes `preparation`, and `shown` reads that variable
 * back as short lines. Each `open` replaces the fake of the one before, so a case finishes its
 * actions before the next one opens. The last test needs no fake, as it hands plain objects to
 * `listedPhotos`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { StatedPhoto } from '../../../contract/images/source-images.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type { FaultyFile } from '../../../contract/products/photo-fault.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { createOpenProduct } from '../open-product/index.ts';
import { addPhotos, choosePhoto, PHOTOS_PLACE, replacePhoto, setRole } from './change-photos.ts';
import { listedPhotos } from './listed-photos.ts';
import { photoStep } from './skus-without-photo.ts';

/**
 * Without a role, the photo counts as new: `addPhotos` gives a role to files that have dimensions
 * and no role yet.
 */
const photo = (id: string, role?: string, ...sku_ids: string[]): Attachment => {
  return { id, role, sku_ids, name: `${id}.png`, sha256: id, dimensions: { width: 900, height: 900 } };
};

/** A product with two SKUs. `chosen` is what the seller chooses in the file dialog. */
async function open(
  attachments: Attachment[],
  chosen: Attachment[] | null = null,
  plan: object = {},
  not_added: FaultyFile[] = [],
  skus = ['s1', 's2'].map(emptySku),
) {
  // `plan` is spread last, so a case can put an operation plan beside the attachments. `invoke`
  // replaces the whole object.
  let preparation: PreparationRecord = { revision: 1, attachments, ...plan };
  // A function, so that each answer has the preparation as it is by then.
  const view = () => ({
    id: 'p',
    state: 'editing',
    revision: 1,
    form: { skus },
    preparation,
  });
  // Only the request that attaches files is told apart. Any other one takes the same path, and
  // changes nothing when it states no images.
  const listingApp = {
    async invoke(type: string, { images = [] }: { images?: StatedPhoto[] }) {
      // Null stands for a cancelled dialog: `chooseFiles` then returns undefined, and the actions
      // end without an outcome.
      if (type === 'sop.preparation_attach' && !chosen) return null;
      const added = (type === 'sop.preparation_attach' && chosen) || [];
      // A file that is chosen again takes the place of the entry with its id instead of standing
      // there twice.
      const others = preparation.attachments?.filter(({ id }) => !added.some(file => file.id === id)) ?? [];
      const all = [...others, ...added].map(file => {
        // What is stated replaces the role and the SKUs as a whole, so an action has to send the
        // full list of a photo's SKUs.
        const stated = images.find(({ attachment_id }) => attachment_id === file.id);
        return stated ? { ...file, role: stated.role, sku_ids: stated.sku_ids } : file;
      });
      preparation = { ...preparation, attachments: all };
      // The copy keeps the product from sharing objects with `preparation`.
      return structuredClone({ ...view(), not_added });
    },
  };
  Object.assign(window, { listingApp });
  const product = createOpenProduct('p', async () => true);
  await product.read();
  // One line for each photo: its id, its role and its SKUs. A missing role joins as an empty
  // string, so a source table `t` reads 't ' with a space at its end.
  const shown = () =>
    preparation.attachments?.map(({ id, role, sku_ids = [] }) => [id, role, ...sku_ids].join(' '));
  return { product, shown };
}

test('a photo that is chosen for SKUs replaces theirs, and is the main photo when there is no other', async () => {
  const unused = await open([photo('a', 'unused'), photo('b', 'unused')]);
  assert.ok(await choosePhoto(unused.product, 'b', ['s1', 's2']));
  assert.deepEqual(unused.shown(), ['a unused', 'b product_primary s1 s2']);

  // `removed` is no SKU of this product. Choosing `b` for s1 takes s1 from both `a` and `c`, and
  // `state` drops `removed` from what it sends, so `c` ends without SKUs.
  const { product, shown } = await open([
    photo('a', 'product_primary', 's1', 's2'),
    photo('b', 'style_reference'),
    photo('c', 'product_side', 's1', 'removed'),
  ]);
  await choosePhoto(product, 'b', ['s1']);
  assert.deepEqual(shown(), ['a product_primary s2', 'b product_front s1', 'c product_side']);
  // The new main photo makes the earlier one `product_front`, and `a` keeps its SKU s2.
  await setRole(product, 'c', 'product_primary');
  assert.deepEqual(shown(), ['a product_front s2', 'b product_front s1', 'c product_primary']);
});

test('added photos show the product, and the seller learns which files were not added and why', async () => {
  // Without dimensions it is no photo: it gets no role, but counts among the 3 added files.
  const table = { ...photo('t'), name: '资料.json', dimensions: undefined };
  const fault = '不是图片，请换一张';
  const not_added = ['1.pdf', '2.pdf', '3.heic'].map(name => ({ name, fault }));
  const added = await open([], [photo('a'), photo('b'), table], {}, not_added);
  await addPhotos(added.product);
  assert.deepEqual(added.shown(), ['a product_primary', 'b product_front', 't ']);
  const told = ({ product }: typeof added) => product.state().outcomes[PHOTOS_PLACE]?.text;
  assert.equal(told(added), `已添加 3 个文件，3 个没有添加：“1.pdf”、“2.pdf”、“3.heic”${fault}`);

  const side = photo('a', 'product_side');
  // The same id with another `at` counts as added. The photo still has its role, so none is
  // stated, and the message tells that something has happened.
  const restored = await open([side], [{ ...side, at: 'later' }]);
  await addPhotos(restored.product);
  assert.deepEqual([restored.shown(), told(restored)], [['a product_side'], '已添加 1 个文件']);

  const cancelled = await open([]);
  await addPhotos(cancelled.product);
  assert.deepEqual(cancelled.product.state().outcomes, {});
});

test('a photo takes the place of another one, and a lost one is only added again', async () => {
  const lost = photo('a', 'product_primary', 's1');
  const cases: [chosen: Attachment, shown: string[]][] = [
    [photo('b'), ['a unused', 'b product_primary s1']],
    [{ ...lost, at: 'later' }, ['a product_primary s1']],
  ];
  for (const [chosen, expected] of cases) {
    const { product, shown } = await open([lost], [chosen]);
    await replacePhoto(product, 'a');
    assert.deepEqual(shown(), expected);
    assert.equal(product.state().outcomes[PHOTOS_PLACE]?.text, undefined);
  }
});

test('added photos find the SKUs without a photo by the names of their files', async () => {
  const named = (id: string, name: string) => ({ ...photo(id), name });
  const skus = [
    { ...emptySku('s1'), value1: '白色', reference_image_name: '1号' },
    { ...emptySku('s2'), value1: '粉色', value2: '1台装' },
  ];
  // `b` has the name that s1 gives its reference image, and `c` has the two values of s2 as its
  // name. `a` fits no SKU, but comes first and so becomes the main photo.
  const chosen = [named('a', '正面.jpg'), named('b', '1号.jpg'), named('c', '粉色 1台装.png')];
  const added = await open([], chosen, {}, [], skus);
  await addPhotos(added.product);
  assert.deepEqual(added.shown(), ['a product_primary', 'b product_front s1', 'c product_front s2']);

  // Here s1 has a photo of its own, so `b` gets no SKU although its name fits. `x` is the main
  // photo already, so `a` becomes a front photo.
  const kept = await open([photo('x', 'product_primary', 's1')], chosen, {}, [], skus);
  await addPhotos(kept.product);
  assert.deepEqual(kept.shown()?.slice(0, 3), ['x product_primary s1', 'a product_front', 'b product_front']);
});

test('the seller learns which SKUs lack a photo, unless their images are made by hand', async () => {
  const draft = (primary_asset_id: string | null, sku_bindings: object) => ({
    operation_plan: { image_draft: { material_selection: { primary_asset_id, sku_bindings } } },
  });
  const by_hand = { operation_plan: { adopted: { execution_policy: { ai_image_generation: false } } } };
  // A single main photo is enough for both SKUs as long as no draft binds them. A draft that binds
  // s1 alone leaves one SKU without a photo, and bindings for both still need a main photo.
  const cases: [photos: Attachment[], plan: object, step: RegExp | undefined][] = [
    [[], {}, /^2 个SKU缺照片/],
    [[], by_hand, undefined],
    [[photo('a', 'product_primary')], {}, undefined],
    [[photo('a', 'product_primary')], draft('a', { s1: 'a' }), /^1 个SKU缺照片/],
    [[photo('a', 'product_front')], draft(null, { s1: 'a', s2: 'a' }), /没有主照片/],
  ];
  for (const [photos, plan, step] of cases) {
    const { job } = (await open(photos, null, plan)).product.state();
    assert.ok(job);
    if (step) assert.match(photoStep(job) ?? '', step);
    else assert.equal(photoStep(job), undefined);
  }
});

test('photos take no place that main images have which were made with one click', () => {
  // `never` fits every type, so the objects can leave out the fields that don't matter here.
  const made = { id: 'm', sha256: 'made', category: 'main' } as never;
  const oneclick_main_receipts = { set: { assets: [made] } as never };
  const preparation = { attachments: [photo('a', 'product_primary')], oneclick_main_receipts };
  const usesWith = (...assets: never[]) => {
    const { main, detail, madeMain } = listedPhotos({ form: {}, preparation, assets } as never);
    return [main.length, detail.length, madeMain];
  };
  // The numbers are main photos, detail photos and main images made with one click. The one made
  // image empties the first and leaves the second as it is.
  assert.deepEqual(usesWith(made), [0, 1, 1]);
  // The seller has removed it from the listing.
  assert.deepEqual(usesWith(), [1, 1, 0]);
});
