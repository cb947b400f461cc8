/*
 * Tests how edits of planned images are kept, saved and given up, and which open points are
 * reported, against a small host made of module variables. follow changes the stored draft without
 * telling the page, and invoke answers reads, rejects outdated revisions and records accepted
 * patches in sent. The product sees a change of the draft only after it reads again, so tests that
 * skip the read put the page behind on purpose.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { DraftEdit, ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { createOpenProduct, type OpenProduct } from '../open-product/index.ts';
import { editDraft, editedDraft, saveDraft } from './edit-planned-images.ts';
import { openPoints } from './planning/missing-in-images.ts';

/** The planned images as the host keeps them. */
let draft: ImageDraft;
let revision: number;
let sent: DraftEdit[];
/**
 * When this isn't empty, a save with the current revision fails with this text.
 */
let refusal: string;
let product: OpenProduct;

const image = (id: string, changes: Partial<ImageSlot> = {}) =>
  ({
    id,
    kind: 'main',
    role_label: id,
    copy: `${id}文字`,
    reference_ids: [],
    sku_ids: [],
    ...changes,
  }) as ImageSlot;

const CATEGORY = { category1: '服饰配件', category2: '内衣袜子', category3: '袜子' };
/**
 * beforeEach doesn't put this back, so the empty form set near the end of the last test stays for
 * whatever runs after it.
 */
let form: object = CATEGORY;

const view = () => ({
  id: 'p',
  revision: 1,
  state: 'draft',
  form,
  assets: [],
  preparation: { revision, operation_plan: { revision: 1, image_draft: draft, proposed: {} } },
});

/** Somebody changes the product, and an image follows it. */
function follow(id: string, changes: Partial<ImageSlot>): void {
  // The raised revision makes a save from a page that hasn't read this change fail as a conflict.
  revision += 1;
  const images = draft.images.map(slot => (slot.id === id ? { ...slot, ...changes } : slot));
  draft = { ...draft, images };
}

/**
 * The revision is checked before the refusal, and both throw before anything is recorded. An
 * accepted save raises the revision but doesn't apply the patch to the draft.
 */
async function invoke(type: string, payload: { preparation_revision: number; patch: DraftEdit }) {
  if (type === 'sop.get') return view();
  if (payload.preparation_revision !== revision) throw new Error(REVISION_CONFLICT);
  if (refusal) throw new Error(refusal);
  sent.push(payload.patch);
  revision += 1;
  return view();
}
Object.assign(window, {
  listingApp: { invoke: (...args: never[]) => (invoke as (...args: never[]) => unknown)(...args) },
});

beforeEach(async () => {
  [revision, sent, refusal] = [1, [], ''];
  const images = ['一', '二', '三'].map(id => image(id));
  const material_selection = { primary_asset_id: 'a', sku_bindings: {}, asset_roles: {} };
  draft = {
    image_system_version: 2,
    revision: 1,
    images: [...images, image('详情', { kind: 'detail' })],
    deleted_images: [],
    material_selection,
    style_references: {},
    style_primary_edits: {},
    reference_mode: 'none',
  } as never;
  // A new product for each test, so no unsaved edits carry over. It is read at once because
  // editDraft does nothing without a stored draft.
  product = createOpenProduct('p', async () => true);
  await product.read();
});

const shown = () => editedDraft(product.state()) as ImageDraft;
const ids = (images: { id: string }[] = []) => images.map(({ id }) => id).join('');

/** The seller types a text, removes an image, and moves another one to the front. */
function change(): void {
  // From 一, 二, 三, 详情 this makes 三, 二, 详情, with 一 removed and only 二 given a new text.
  const { images } = shown();
  const [first, second, third, ...others] = images as [ImageSlot, ImageSlot, ImageSlot];
  const typed = { ...second, copy: '新文字' };
  editDraft(product, { images: [third, typed, ...others], deleted_images: [first] });
}

test('changes stay while others change the product, and only they are sent', async () => {
  change();
  follow('三', { copy: '新资料' });
  await product.read();
  const texts = () => shown().images.map(({ copy }) => copy);
  assert.deepEqual(texts(), ['新资料', '新文字', '详情文字']);

  // The page doesn't know of the next change yet.
  follow('三', { copy: '更新的资料' });
  // The first attempt still has the old revision and conflicts; saveDraft sees that the product is
  // newer and repeats with the same edits.
  assert.equal(await saveDraft(product), true);
  const [patch] = sent;
  // Images without typed changes go out with their id alone, so the newer text of 三 isn't
  // overwritten. The order of the list carries the move.
  assert.deepEqual(patch?.images, [{ id: '三' }, { id: '二', copy: '新文字' }, { id: '详情' }]);
  assert.deepEqual([ids(patch?.deleted_images), patch?.material_selection], ['一', undefined]);
  assert.deepEqual(product.state().unsaved, {});
});

test('changes outlast a refused save, and are gone when the seller takes them back', async () => {
  change();
  refusal = '请先补充资料';
  // A refusal leaves the revision as it was, so saveDraft doesn't repeat and the edits stay.
  assert.equal(await saveDraft(product), false);
  assert.equal(ids(shown().images), '三二详情');
  // Giving back the stored images in their stored order leaves no difference, so the whole entry
  // disappears from the unsaved input.
  editDraft(product, { images: draft.images, deleted_images: [] });
  assert.deepEqual(product.state().unsaved, {});
});

test('images that were handed over meanwhile take no changes, and the seller reads why', async () => {
  change();
  draft = { ...draft, state: 'promoted' };
  revision += 1;
  await product.read();
  assert.equal(ids(shown().images), '一二三详情');
  // The first call drops the edits and tells why. The second finds nothing to save and succeeds,
  // and neither sends a patch.
  assert.equal(await saveDraft(product), false);
  assert.match(product.state().outcomes['images.suite']?.text ?? '', /已经采用/);
  assert.equal(await saveDraft(product), true);
  assert.deepEqual(sent, []);
});

test('what images lack is said once for all of them, with the way to settle it', async () => {
  const lacks = { needs_input: true, needs_processing: '缺少使用场景的商品事实或真实素材：写一种“用途”' };
  const sku = image('红色', { kind: 'sku', copy: '红色', sku_ids: ['s1'], needs_input: true });
  // Changes pile up in the draft from one call to the next, so later cases must set back what they
  // don't want. The raised revision marks each draft as new for the read.
  const points = async (changes: Partial<ImageDraft>) => {
    draft = { ...draft, ...changes };
    revision += 1;
    await product.read();
    return openPoints(product.state()).map(({ kind, text, way }) => [kind, text, way?.label]);
  };
  const { images, material_selection } = draft;
  const support = { missing_reasons: [{ slot_id: '红色', code: 'sku_source_missing' }] } as never;
  const [first, second, ...others] = images as [ImageSlot, ImageSlot];
  // Two images with the same lack make one point with their number, while the SKU image without a
  // photo gets its own.
  const waiting = [{ ...first, ...lacks }, { ...second, ...lacks }, ...others, sku];
  assert.deepEqual(await points({ images: waiting, image_support: support }), [
    ['waiting', '“红色”缺照片，这张先不做', '选择照片'],
    ['waiting', '2 张图片缺资料，先不做', '补充资料'],
  ]);
  // Those that templates draw are accepted together.
  const [[kind, text] = []] = await points({
    images: [first, sku, ...others],
    image_system_version: undefined,
  });
  // The same missing photo only held back its own image before; without version 2 it blocks the
  // start for all.
  assert.deepEqual([kind, text], ['open', '“红色”缺照片，补好才能开始做图']);
  // The case before left the version undefined in the draft, and the next ones are about designed
  // images again.
  draft = { ...draft, image_system_version: 2 };
  assert.deepEqual(await points({ images: [first, { ...second, needs_processing: '“第一”不能写在图上' }] }), [
    ['open', '还没有可以制作的详情图', '补充资料'],
    ['waiting', '“二”的文字要改，这张先不做', '修改文字'],
  ]);
  assert.deepEqual(
    await points({ images, material_selection: { ...material_selection, primary_asset_id: null } }),
    [['open', '还没有主照片，图片都照着它做', '选主照片']],
  );
  form = {};
  const category = [['open', '还没有选类目，选好才能开始做图', '去选类目']];
  assert.deepEqual(await points({ images, material_selection }), category);
  assert.deepEqual(await points({ state: 'promoted' }), []);
});
