/*
 * Drives `operate` through what a seller does with a product's images and checks two things: which
 * images each request changes, and what text, photo or reason to wait they end up with.
 * `workbench` holds one product, and its `run` writes the returned plan back into it, so each
 * request starts from the result of the one before. Tests change facts, SKUs and attachments
 * directly on that product; the draft follows only at the next `run`, often a plain 'get'. The
 * order of steps within a test therefore matters. Passing 2 to `workbench` gives designed images,
 * passing nothing gives those that templates draw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import type { ProductFact } from '../../../contract/products/preparation.ts';
import { freezeSources } from '../../design/photos/sop-source-images.ts';
import { testAttachment, testPlannedProduct, testSku } from '../test-planned-product.ts';
import { type DraftRequest, operate } from './image-plan-operations.ts';

/** A product whose seller works on its images. Whatever an operation returns is stored, as the caller does. */
function workbench(image_system_version?: 2) {
  // Tests replace properties of `preparation` but not the object itself, so this one reference
  // stays valid in all the helpers below.
  const product = testPlannedProduct();
  const { preparation } = product;
  // Read anew on each call, since `run` replaces the plan. The cast hides that there is no draft
  // before the first 'create'.
  const stored = () => preparation.operation_plan?.image_draft as ImageDraft;

  /** Tells which images are others than before. */
  function run(request: DraftRequest): string[] {
    // Before the first 'create' there are no images, so this map is empty and all created images
    // count as changed. It holds the slot objects themselves, not copies: `operate` has to return
    // a new object for a change to show.
    const before = new Map(stored()?.images.map(slot => [slot.id, slot]));
    // Frozen again for each request, because tests add and remove attachments in between. Without
    // this, `operate` would still plan with the earlier photos.
    product.sources = freezeSources(preparation.attachments ?? [], ({ name }) => `/photos/${name}`);
    // The assignment happens only once `operate` has returned, so a refused request leaves the
    // earlier plan in place. `capture` matters only to 'apply', which hands it to `promote`; here
    // it gives the plan back as it is.
    preparation.operation_plan = operate(product, request, { capture: plan => plan }).operation_plan;
    const after = new Map(stored().images.map(slot => [slot.id, slot]));
    // Earlier ids come first in their old order, then the added ones. Assertions that compare
    // without sorting rely on this. A mere change of order among the images isn't reported.
    const ids = [...new Set([...before.keys(), ...after.keys()])];
    // An image that was added or removed is `undefined` on one side and so counts as changed. One
    // that was rebuilt with equal content doesn't.
    return ids.filter(id => !isDeepStrictEqual(before.get(id), after.get(id)));
  }

  // Raises the revision even if the facts come back the same, but leaves the draft alone: a `run`
  // has to follow before the images can be checked.
  function changeFacts(change: (facts: ProductFact[]) => ProductFact[]): void {
    preparation.facts = change(preparation.facts ?? []);
    preparation.revision = (preparation.revision ?? 0) + 1;
  }

  // Gives every test a stored draft to begin with. Without a version, 'create' plans no images
  // from templates itself, which is why the template test asks for 'generate' next.
  run({ operation: 'create', image_system_version });
  return {
    product,
    run,
    changeFacts,
    draft: stored,
    plan: () => preparation.operation_plan,
    // The first match in draft order. The cast hides a miss, so a test that expects no such image
    // compares the result with `undefined`.
    find: (fits: (slot: ImageSlot) => boolean) => stored().images.find(fits) as ImageSlot,
    slot: (id: string) => stored().images.find(slot => slot.id === id) as ImageSlot,
    /** As the screen does: it sends the whole draft. */
    edit: (id: string, change: Partial<ImageSlot>) =>
      run({
        operation: 'save',
        patch: {
          ...stored(),
          images: stored().images.map(slot => (slot.id === id ? { ...slot, ...change } : slot)),
        },
      }),
    // Moves images to `deleted_images` instead of leaving them out: a save whose lists miss a
    // known image is refused, as the last test shows with `images.slice(1)`. The moved images are
    // among the returned ids, since `run` looks only at `images`.
    remove: (fits: (slot: ImageSlot) => boolean) => {
      const { images, deleted_images } = stored();
      const patch = {
        images: images.filter(slot => !fits(slot)),
        deleted_images: [...deleted_images, ...images.filter(fits)],
      };
      return run({ operation: 'save', patch });
    },
  };
}

const idsOf = (slots: ImageSlot[], fits: (slot: ImageSlot) => boolean = () => true) =>
  slots.filter(fits).map(({ id }) => id);
/**
 * Sorted, so that two drafts compare equal whatever the order of their images. Texts that occur
 * twice stay twice, so a repeated text still makes a difference.
 */
const textsOf = (slots: ImageSlot[]) => slots.map(({ kind, copy }) => `${kind} ${copy}`).sort();
const isFact = (id: string) => (slot: ImageSlot) => slot.fact_ids.includes(id);
const isWaiting = (slot: ImageSlot) => Boolean(slot.needs_processing);

test('in the life of a designed plan, only the images change that have to', () => {
  const { product, run, changeFacts, draft, plan, find, slot, edit, remove } = workbench(2);
  const { preparation, form } = product;
  const created = draft();
  assert.deepEqual(run({ operation: 'get' }), []);
  // Strict equality of objects: when nothing has changed, 'get' has to return the very draft that
  // was stored, not an equal copy. `resultOf` tells by this that the plan can stay as it is.
  assert.equal(draft(), created, 'nothing to store');

  const { id: typed } = find(({ kind, copy }) => kind === 'main' && copy === '带盖');
  assert.deepEqual(edit(typed, { copy: '带盖\nPP塑料' }), [typed]);
  // The line break divides the typed copy into two texts, and the design may show exactly these.
  assert.deepEqual(slot(typed).recipe?.design?.allowed_text_exact, ['带盖', 'PP塑料']);

  const { id: themed } = find(isFact('material'));
  assert.deepEqual(edit(themed, { manual_theme: '放在木地板上' }), [themed]);

  const removed = find(({ kind, copy }) => kind === 'detail' && copy === '可折叠').id;
  assert.deepEqual(
    remove(({ id }) => id === removed),
    [removed],
  );

  // Collected before the change. The fact keeps its id and only its value becomes another, so
  // exactly the images that name this id have to follow.
  const usages = idsOf(draft().images, isFact('use'));
  changeFacts(facts =>
    facts.map(fact => (fact.id === 'use' ? { ...fact, value: '书本收纳，玩具收纳' } : fact)),
  );
  assert.deepEqual(run({ operation: 'get' }).sort(), usages.sort());
  assert.ok(!textsOf(draft().images).some(text => text.includes('衣物收纳')));

  form.skus = [...(form.skus ?? []), testSku('s3', '中号')];
  assert.deepEqual(run({ operation: 'get' }), ['sku-s3']);
  // The SKU came without a photo, so its image changes twice: it appears with the SKU, and changes
  // again once a photo bound to `s3` exists.
  preparation.attachments?.push(testAttachment('medium', 'product_primary', ['s3']));
  assert.deepEqual(run({ operation: 'get' }), ['sku-s3']);
  assert.equal(slot('sku-s3').needs_input, undefined, 'its only photo is clear');
  // The id has to be taken while the SKU is still there; after the next 'get' its image can no
  // longer be found.
  const gone = find(({ sku_ids }) => sku_ids[0] === 's1').id;
  form.skus = form.skus.filter(({ id }) => id !== 's1');
  assert.deepEqual(run({ operation: 'get' }), [gone]);

  const before = draft().images;
  preparation.attachments?.push(testAttachment('new', 'product_front'));
  const material_selection = { ...draft().material_selection, primary_asset_id: 'new' };
  // Another main photo reaches all images, yet none is added or lost: the changed ids are those
  // from before, in the same order.
  assert.deepEqual(run({ operation: 'save', patch: { material_selection } }), idsOf(before));
  assert.deepEqual(textsOf(draft().images), textsOf(before), 'no image shows what another one does');
  assert.equal(slot(themed).manual_theme, '放在木地板上');

  // `includes` compares objects, which works because no `run` comes between this line and the
  // removal. Afterwards the detail images that are left all wait for facts, so 'apply' has to
  // refuse.
  const details = draft().images.filter(({ kind }) => kind === 'detail');
  remove(slot => details.includes(slot) && !isWaiting(slot));
  assert.throws(() => run({ operation: 'apply' }), /还没有可以制作的详情图，请先补充资料：缺少/);
  run({
    operation: 'save',
    patch: { images: [...draft().images, ...draft().deleted_images], deleted_images: [] },
  });
  // With all images back in the draft, only the waiting ones are taken out, so that what remains
  // can be applied.
  remove(isWaiting);
  const { images, deleted_images } = draft();
  assert.deepEqual(run({ operation: 'apply' }), []);
  // The promoted plan counts only the images that are delivered. The draft's own count still
  // includes the deleted ones, so they can come back in a later version.
  assert.equal(plan()?.proposed?.count_contract?.final_delivery.total, images.length);
  assert.equal(draft().count_contract?.final_delivery.total, images.length + deleted_images.length);
  assert.throws(() => edit(typed, { copy: '' }), /本版已冻结/);

  assert.deepEqual(
    run({ operation: 'create', image_system_version: 2 }),
    [],
    'a new version goes on from it',
  );
  // 'create' on a finished draft reopens it without its `state`, which is what had made the edit
  // above fail.
  assert.equal(draft().state, undefined);
  assert.deepEqual(edit(typed, { copy: '带盖' }), [typed]);
});

test('what is told later fills the images that wait, and joins what belongs together', () => {
  const { product, run, changeFacts, draft, find, slot, remove } = workbench(2);
  const tell = (id: string, field: string, value: string) => {
    changeFacts(facts => [...facts, { id, field, value, source: '', status: 'confirmed' }]);
    run({ operation: 'get' });
  };
  const waiting = idsOf(draft().images, isWaiting);
  // Keeps a single waiting detail image, so that the facts told next have just one place of this
  // kind to go to.
  const [left = '', ...removed] = waiting.filter(id => slot(id).kind === 'detail');
  remove(({ id }) => removed.includes(id));
  tell('width', '尺寸', '宽40厘米');
  assert.equal(slot(left).copy, '宽40厘米');
  tell('height', '尺寸', '高30厘米');
  // The expected text holds a backslash and the letter n, not a line break: planned copy keeps its
  // lines apart in this way. The second measure joins the first on the same image.
  assert.equal(slot(left).copy, '宽40厘米\\n高30厘米');

  tell('package', '包装清单', '收纳箱1个');
  const { images, deleted_images } = draft();
  run({ operation: 'save', patch: { images: [...images, ...deleted_images], deleted_images: [] } });
  // The package list was told while these images were deleted. Once they are back, one of them
  // carries it.
  assert.ok(removed.includes(find(({ kind, copy }) => kind === 'detail' && copy === '收纳箱1个').id));

  tell('features', '特点', '提手加宽，边角圆滑，盖子带扣，底部防滑，侧面透明，能叠三层');
  tell('steps', '使用步骤', '撑开箱体');
  const texts = textsOf(draft().images);
  product.preparation.attachments?.push(testAttachment('new', 'product_front'));
  const material_selection = { ...draft().material_selection, primary_asset_id: 'new' };
  run({ operation: 'save', patch: { material_selection } });
  assert.deepEqual(textsOf(draft().images), texts, 'another photo changes no text');
});

test('one image gives the main reason to buy, in whichever order the facts are told', () => {
  const { product, run, changeFacts, draft } = workbench(2);
  // `changeFacts` replaces the list in `preparation`, so `facts` keeps the full one to tell from,
  // one by one.
  const { facts = [] } = product.preparation;
  changeFacts(() => facts.slice(0, 1));
  // The draft isn't finished, so 'create' plans all images anew from the single fact instead of
  // reopening what was planned with all facts.
  run({ operation: 'create', image_system_version: 2 });
  for (const fact of facts.slice(1)) {
    changeFacts(told => [...told, fact]);
    run({ operation: 'get' });
  }
  const leads = draft().images.filter(({ role }) => role === 'marketing_hero');
  assert.deepEqual(textsOf(leads), ['main 可折叠']);
  assert.ok(textsOf(draft().images).includes('main PP塑料'), 'the reason before stays on another image');
});

test('a selling point that only repeats a fact fills no image that waits, and neither does the product itself', () => {
  const { product, run, changeFacts, draft } = workbench(2);
  const [name, ...others] = product.preparation.facts ?? [];
  const longName = { ...name, value: '折叠收纳箱家用大容量衣物玩具整理箱车载后备箱' } as ProductFact;
  const load: ProductFact = {
    id: 'load',
    field: '特点',
    value: '承重30斤，叠三层不塌',
    source: '',
    status: 'confirmed',
  };
  changeFacts(() => [longName, ...others, load]);
  run({ operation: 'create', image_system_version: 2 });
  const texts = textsOf(draft().images);
  // The adopted value is extended in place, after `texts` was taken. Each added point only says
  // again what a fact says, such as “材质：PP塑料” for the fact `material`, so the texts have to stay
  // the same.
  const points = product.preparation.copy_skills?.selling_points?.adopted?.value as object[];
  points.push(
    { id: 'point-material', text: '材质：PP塑料', fact_ids: ['material'] },
    { id: 'point-use', text: '适合衣物收纳', fact_ids: ['use'] },
    { id: 'point-load', text: load.value, fact_ids: ['load'] },
  );
  // The facts are the same; this only raises the revision, so that the new points come with a
  // changed preparation.
  changeFacts(facts => [...facts]);
  run({ operation: 'get' });
  assert.deepEqual(textsOf(draft().images), texts);
  assert.equal(draft().images.filter(slot => !isWaiting(slot) && slot.copy === '').length, 2);
});

test('what the seller has typed for one image fills no other one when it is confirmed', () => {
  for (const [copy, value] of [
    ['提手加宽\\n底部防滑', '提手加宽，底部防滑'],
    ['提手加宽；底部防滑', '提手加宽；底部防滑'],
  ] as const) {
    // A new workbench for each pair, since the typed copy and the added fact would otherwise carry
    // over to the next one.
    const { edit, run, changeFacts, find, draft } = workbench(2);
    const { id } = find(({ role }) => role === 'marketing_hero');
    edit(id, { copy });
    changeFacts(facts => [...facts, { id: 'typed', field: '特点', value, source: '', status: 'confirmed' }]);
    run({ operation: 'get' });
    // Looks for either half of the text, so another main image that shows only “底部防滑” would be
    // found too.
    const told = draft().images.filter(slot => slot.kind === 'main' && /提手加宽|底部防滑/.test(slot.copy));
    assert.deepEqual(idsOf(told), [id]);
  }
});

test('a typed text stays, and its image says what it needs until the text is confirmed', () => {
  const { run, changeFacts, draft, find, slot, edit } = workbench(2);
  const { id } = find(({ kind, copy }) => kind === 'main' && copy === '带盖');
  const copy = '承重20公斤\n带盖';
  const others = () => draft().images.filter(other => other.id !== id && !isWaiting(other));
  const finished = others();

  assert.deepEqual(edit(id, { copy }), [id]);
  assert.match(slot(id).needs_processing ?? '', /^“承重20公斤”不是/);
  const load = { id: 'load', field: '特点', value: '承重20公斤', source: '', status: 'confirmed' } as const;
  // Each step changes the facts left by the one before. The last one removes `load` again, so the
  // facts end as they began and the other images can be compared with `finished`.
  const steps: [string, (facts: ProductFact[]) => ProductFact[], RegExp | undefined][] = [
    ['confirmed', facts => [...facts, load], undefined],
    [
      'changed',
      facts => facts.map(fact => (fact.id === 'load' ? { ...fact, value: '承重5公斤' } : fact)),
      /承重20公斤/,
    ],
    ['changed back', facts => facts.map(fact => (fact.id === 'load' ? load : fact)), undefined],
    ['gone', facts => facts.filter(fact => fact.id !== 'load'), /承重20公斤/],
  ];
  for (const [title, change, reason] of steps) {
    changeFacts(change);
    run({ operation: 'get' });
    // Only the way of writing the line break may differ from what was typed. Replacing one is
    // enough, as the copy has just one.
    assert.equal(slot(id).copy.replace('\\n', '\n'), copy, title);
    assert.match(slot(id).needs_processing ?? '', reason ?? /^$/, title);
    // A second 'get' has to return the same object: one pass settles the draft, and reading it
    // again stores nothing.
    const now = draft();
    run({ operation: 'get' });
    assert.equal(draft(), now, `${title}: nothing more to change`);
  }
  assert.deepEqual(textsOf(others()), textsOf(finished), 'the text that it had before is shown nowhere else');

  assert.deepEqual(edit(id, { copy: '带盖' }), [id]);
  assert.equal(slot(id).needs_processing, undefined);
  edit(id, { copy: '带盖，可折叠。' });
  // The comma divides the line into two texts, and the full stop at the end is dropped.
  assert.equal(slot(id).copy, '带盖\\n可折叠', 'two texts in one line');

  edit(id, { copy: load.value });
  changeFacts(facts => [...facts, load]);
  run({ operation: 'get' });
  const shown = draft().images.filter(({ kind, copy }) => kind === 'main' && copy === load.value);
  assert.deepEqual(idsOf(shown), [id], 'no other image says the same');
});

test('a draft keeps what the seller has typed, and drops what an earlier plan has cut out of a list', () => {
  const { product, run, changeFacts, draft, find, slot, edit } = workbench(2);
  const value = '可折叠，带盖，有加厚底板、提手、卡扣四处加固';
  changeFacts(facts => facts.map(fact => (fact.id === 'feature' ? { ...fact, value } : fact)));
  run({ operation: 'get' });
  const [typed = '', planned = ''] = idsOf(
    draft().images,
    ({ kind, role }) => kind === 'detail' && role === 'benefit',
  );
  edit(typed, { copy: '提手' });
  // Entered in the same way as the other text, then stripped of `manual`, so the two images differ
  // in whether their text counts as the seller's own.
  edit(planned, { copy: '卡扣四处加固' });
  // Plans of that time weren't marked as the seller's own.
  delete slot(planned).manual;

  assert.deepEqual(run({ operation: 'get' }), [], 'nothing changes as long as the facts are the same');
  product.preparation.attachments?.push(testAttachment('new', 'product_front'));
  const material_selection = { ...draft().material_selection, primary_asset_id: 'new' };
  run({ operation: 'save', patch: { material_selection } });
  // “提手” is only one item of the list in the fact, but it was typed, so it stays and its image
  // doesn't wait. The unmarked “卡扣四处加固” goes once the main photo changes and the images are
  // planned again.
  assert.deepEqual([slot(typed).copy, slot(typed).needs_processing], ['提手', undefined]);
  assert.equal(
    find(({ copy }) => copy === '卡扣四处加固'),
    undefined,
  );
});

test('the image of a SKU says what the SKU is, also when the seller has typed something else before', () => {
  const { product, run, find, slot, edit } = workbench(2);
  const { id } = find(({ kind }) => kind === 'sku');
  edit(id, { copy: '米色' });
  assert.match(slot(id).needs_processing ?? '', /固定为“白色 \/ 小号”/);
  // Buyers choose by what the listing says, whatever the source calls it.
  Object.assign(product.form.skus?.[0] ?? {}, { value1: '米白', source_specification: '奶白小号' });
  run({ operation: 'get' });
  // The new first value and the unchanged second one make up the text. It replaces the typed “米色”,
  // and the image no longer waits.
  assert.deepEqual([slot(id).copy, slot(id).needs_processing], ['米白 / 小号', undefined]);
});

test('a photo that the seller chooses for one image stays with it', () => {
  const { product, run, draft, find, slot, edit } = workbench(2);
  product.preparation.attachments?.push(
    testAttachment('inside', 'product_detail'),
    testAttachment('blue', 'product_primary'),
  );
  const { id, reference_ids } = find(isFact('material'));
  assert.deepEqual(edit(id, { reference_ids: [...reference_ids, 'inside'] }), [id]);
  assert.equal(slot(id).recipe?.primary_asset_id, 'inside');
  edit(id, { reference_ids: ['inside'] });
  // The seller's photo stays first and the main photo `front` is added behind it, although the
  // edit left it out.
  assert.deepEqual(slot(id).reference_ids, ['inside', 'front'], 'a design follows the main photo');
  const sku = find(({ sku_ids }) => sku_ids[0] === 's1');
  assert.deepEqual(edit(sku.id, { reference_ids: ['blue'] }), [sku.id]);
  // For the image of a SKU, the choice is also kept as the binding of that SKU in the material
  // selection.
  assert.equal(draft().material_selection.sku_bindings.s1, 'blue');

  const { attachments = [] } = product.preparation;
  product.preparation.attachments = attachments.filter(photo => photo.id !== 'front');
  run({ operation: 'get' });
  // Without its main photo the draft can't be updated, but 'get' doesn't throw: it returns the
  // draft with the reason in `refresh_failures`. Reading again returns the same object, so the
  // failure isn't recorded twice.
  assert.match(draft().refresh_failures?.[0]?.reason ?? '', /请先选择一张真实产品规划主图/);
  const failed = draft();
  run({ operation: 'get' });
  assert.equal(draft(), failed);

  product.preparation.attachments.push(testAttachment('new', 'product_primary'));
  const material_selection = { ...draft().material_selection, primary_asset_id: 'new' };
  run({ operation: 'save', patch: { material_selection } });
  assert.deepEqual(draft().refresh_failures, []);
  assert.deepEqual(
    [slot(id), slot(sku.id)].map(({ recipe }) => recipe?.primary_asset_id),
    ['inside', 'blue'],
  );
});

test('images that templates draw follow the product in the same way', () => {
  const { product, run, changeFacts, draft, slot, edit } = workbench();
  run({ operation: 'generate' });
  assert.deepEqual(run({ operation: 'get' }), []);
  const created = draft();
  assert.deepEqual(created.images[0]?.recipe, { version: 1, background: '#ffffff' }, 'no order takes more');

  const scenes = idsOf(created.images, isFact('use'));
  changeFacts(facts =>
    facts.map(fact => (fact.id === 'use' ? { ...fact, value: '书本收纳，玩具收纳' } : fact)),
  );
  assert.deepEqual(run({ operation: 'get' }), scenes);
  const [scene = ''] = scenes;
  assert.deepEqual(edit(scene, { copy: '折叠收纳箱\n最好用' }), [scene]);
  // The second line is none of the usages in the fact, so the image waits and its message lists
  // those that fit.
  assert.match(slot(scene).needs_processing ?? '', /可以写：书本收纳、玩具收纳/);
  assert.deepEqual(edit(scene, { copy: '折叠收纳箱\n玩具收纳' }), [scene]);
  for (const photo of ['inside', 'open']) {
    product.preparation.attachments?.push(testAttachment(photo, 'product_front'));
    edit(scene, { reference_ids: [...slot(scene).reference_ids, photo] });
    assert.equal(slot(scene).recipe?.primary_asset_id, photo, 'the last choice counts');
  }

  product.preparation.attachments?.push(testAttachment('blue', 'product_primary'));
  edit('sku-s1', { copy: '小号' });
  edit('sku-s1', { reference_ids: ['blue'] });
  assert.match(slot('sku-s1').needs_processing ?? '', /“白色 \/ 小号”/);
  edit('sku-s1', { copy: '' });
  // Emptying the copy of a SKU image brings back the text made from the SKU's values.
  assert.equal(slot('sku-s1').copy, '白色 / 小号');

  product.form.skus?.push(testSku('s3', '中号'));
  product.preparation.attachments?.push(testAttachment('medium', 'product_primary', ['s3']));
  // Taken before the next 'get': these images change with the new SKU as well, and come before the
  // added `sku-s3` in the result.
  const comparison = idsOf(draft().images, ({ detail_type }) => detail_type === 'D5');
  assert.deepEqual(run({ operation: 'get' }), [...comparison, 'sku-s3']);
  assert.deepEqual(run({ operation: 'apply' }), []);
  assert.equal(draft().state, 'promoted');
});

test('what is refused leaves the plan as it was', () => {
  const { product, run, draft, plan, remove, edit } = workbench(2);
  // A deep copy, because a refused request could still have changed the stored plan in place,
  // which a comparison with the same object wouldn't show.
  const stored = structuredClone(plan());
  const { images, material_selection } = draft();
  const save = (patch: unknown) => () => run({ operation: 'save', patch });
  const select = (change: object) => save({ material_selection: { ...material_selection, ...change } });
  // The malformed patches have to be refused with a message, not fail with a TypeError. `toString`
  // is a name that every plain object inherits, so looking it up in a table without care would
  // find something. A revision of `null` counts as given: it becomes 0 and doesn't match the
  // current one.
  const cases: [() => unknown, RegExp][] = [
    [save('text'), /图片规划没有保存/],
    [save([]), /图片规划没有保存/],
    [save({ images: [null] }), /图片规划没有保存/],
    [save({ images: images.slice(1) }), /槽位版本已变化/],
    [save({ images: [...images, images[0]] }), /槽位版本已变化/],
    [select({ asset_roles: { front: 'toString' } }), /素材用途映射无效/],
    [select({ primary_asset_id: 'style' }), /主锚点必须来自当前商品素材/],
    [select({ sku_bindings: { s1: 'large' } }), /“large.png”是别的SKU的/],
    [
      save({
        reference_mode: 'reference',
        style_primary_edits: { hero: { action: 'set', asset_id: 'x', touched: true } },
      }),
      /主参考/,
    ],
    [() => remove(({ kind }) => kind === 'sku'), /每个SKU都要有一张图片/],
    [() => run({ operation: 'save', draft_revision: 7 }), /草稿版本已变化/],
    [() => run({ operation: 'save', preparation_revision: null }), /商品资料刚刚有改动/],
    [() => run({ operation: 'refresh' }), /系统自动更新/],
    [() => run({ operation: 'toString' }), /这一步没有完成/],
  ];
  for (const [attempt, message] of cases) assert.throws(attempt, message);
  assert.deepEqual(plan(), stored);

  // More SKUs than a plan has room for: the seller can still work on the images that there are.
  product.form.skus = Array.from({ length: 103 }, (_, index) => testSku(`s${index + 1}`, `${index}号`));
  // Doesn't throw: the images stay as many as before, with the reason in `refresh_failures`.
  // Editing one of them still works, and only 'apply' is refused.
  run({ operation: 'get' });
  assert.equal(draft().images.length, images.length);
  assert.match(draft().refresh_failures?.[0]?.reason ?? '', /请减少SKU/);
  const hero = images[0]?.id ?? '';
  assert.deepEqual(edit(hero, { manual_theme: '明亮' }), [hero]);
  assert.throws(() => run({ operation: 'apply' }), /请减少SKU/);
});
