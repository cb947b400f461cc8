/*
 * Exercises the library of saved image plan versions through sequences of edits, saves, switches
 * and orders, on products that each test builds for itself. The helpers at the end do what the
 * product's job does: `work` runs an operation, stores the resulting plan on the product's record
 * and then saves its draft in the active version. `edit` and `produce` build on the current draft
 * in the same way, so tests read the outcome back from the record. The first test compares the
 * seller's own decisions after random steps; the others fix one rule each, with expected values
 * written out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import type { NamedImagePlan } from '../../../contract/images/saved-plans.ts';
import type { PlannedProduct } from '../planned-product.ts';
import { type DraftRequest, operate } from '../sop-image-workbench/index.ts';
import { testPlannedProduct } from '../test-planned-product.ts';
import { compactDraft, createFrom, list, rebuild, saveAs, saveCurrent, switchTo } from './index.ts';

/**
 * An edit changes these two arrays in place. `edit` hands in clones and sends both back as one
 * patch, so moving an image between them counts as a single change.
 */
type Lists = Pick<ImageDraft, 'images' | 'deleted_images'>;

const planning: Parameters<typeof operate>[2] = { capture: plan => plan };

// Runs 8 seeds of 25 steps. `written` keeps, for each version, the seller's decisions when it was
// last active, and `frozen` keeps the first snapshot seen of each read-only version.
test('no sequence of edits and versions loses what the seller has made', () => {
  for (let seed = 1; seed <= 8; seed++) {
    const random = randomNumbers(seed);
    // `random` stays below 1, so the index never reaches the length. An empty array gives
    // undefined in spite of the cast.
    const pick = <T>(from: T[]): T => from[Math.floor(random() * from.length)] as T;
    const product = designedProduct();
    const { preparation } = product;
    const steps: string[] = [];
    const written = new Map<string, object>([[activeId(product), handwork(product)]]);
    const frozen = new Map<string, string>();
    const changeable = (images: ImageSlot[]) => images.filter(({ kind }) => kind !== 'sku');

    const edits: Record<string, (lists: Lists) => void> = {
      write({ images }) {
        // Three texts are fixed, so several images can end up with the same one. The last carries
        // the step number and is new each time.
        pick(changeable(images)).copy = pick(['可折叠', '带盖', '衣物收纳', `手写${steps.length}`]);
      },
      wish({ images }) {
        pick(images).manual_theme = `想要${steps.length}`;
      },
      choosePhoto({ images }) {
        pick(changeable(images)).reference_ids.push('large');
      },
      remove({ images, deleted_images }) {
        const removed = pick(changeable(images).filter(({ id }) => id !== 'v2-main-1-hero'));
        deleted_images.push(...images.splice(images.indexOf(removed), 1));
      },
      bringBack({ images, deleted_images }) {
        // Brings back the image that was removed first and puts it at the end. With nothing
        // removed, the splice is empty and the images stay as they are.
        images.push(...deleted_images.splice(0, 1));
      },
      move({ images }) {
        images.push(...images.splice(Math.floor(random() * images.length), 1));
      },
    };
    const others: Record<string, () => void> = {
      read: () => work(product, { operation: 'get' }),
      changeProduct() {
        // Changes the product's facts without touching the draft, so a later step has to plan from
        // facts that differ from those of the saved version.
        pick(preparation.facts?.slice(1) ?? []).value += `，新${steps.length}`;
      },
      produce: () => produce(product, `v${steps.length}`),
      saveAs() {
        // The step number makes each operation_id new within a seed. A repeated one would lead
        // back to the earlier version instead of adding another.
        const request = { plan_name: `规划${steps.length}`, operation_id: `o${steps.length}` };
        saveAs(product, draftOf(product), { ...request, image_system_version: 2 }, planning);
      },
      switchTo: () => switchTo(product, pick(preparation.image_plans ?? []).image_plan_id),
    };

    for (let step = 0; step < 25; step++) {
      // Naming 'switchTo' once more gives it 2 of the 12 entries, so it is drawn twice as often as
      // any other step.
      const name = pick([...Object.keys(edits), ...Object.keys(others), 'switchTo']);
      steps.push(name);
      const told = `seed ${seed}: ${steps.join(', ')}`;
      const before = handwork(product);
      if (edits[name]) {
        // A draft with a state has been ordered and must not change. 'create' goes on from it in a
        // new version, and the next assertion checks that this alone loses nothing.
        if (draftOf(product).state) work(product, { operation: 'create' });
        assert.deepEqual(handwork(product), before, told);
        edit(product, edits[name]);
      } else {
        others[name]?.();
        // After a switch, the decisions must be those last written for the version that is now
        // active. Every other step here, 'saveAs' included, must leave them as they were.
        assert.deepEqual(
          handwork(product),
          name === 'switchTo' ? written.get(activeId(product)) : before,
          told,
        );
      }
      // The active id may have changed during the step, so the entry goes to the version that is
      // active now.
      written.set(activeId(product), handwork(product));
      for (const { image_plan_id, readonly, readonly_snapshot, production_link } of preparation.image_plans ??
        []) {
        if (!readonly) continue;
        const snapshot = JSON.stringify([readonly_snapshot, production_link]);
        // On first sight there is no earlier snapshot, so the value is compared with itself and
        // then recorded. From then on it must stay equal.
        assert.equal(snapshot, frozen.get(image_plan_id) ?? snapshot, told);
        frozen.set(image_plan_id, snapshot);
      }
    }
  }
});

test('a saved version comes back with the same images', () => {
  const product = designedProduct();
  edit(product, ({ images, deleted_images }) => {
    const [first, second, third] = images as [ImageSlot, ImageSlot, ImageSlot];
    third.copy = '衣物收纳';
    // Replaces the first two images by the second: A, B, C, D becomes B, C, D. A is then appended,
    // and the image at index 5 is removed, so the version has a new order, a typed text and a
    // removed image.
    images.splice(0, 2, second);
    images.push(first);
    deleted_images.push(...images.splice(5, 1));
  });
  const before = draftOf(product);
  const { image_plan_id = '' } = before;
  const { plan } = saveAs(product, before, { plan_name: '春节版', operation_id: 'a' }, planning);
  assert.deepEqual(draftOf(product).images, before.images);
  // Reverses the images in the new version only. `before` stays intact because the edit works on a
  // clone.
  edit(product, ({ images }) => images.reverse());

  const { image_draft } = switchTo(product, image_plan_id);
  assert.deepEqual(image_draft.images, before.images);
  assert.deepEqual(image_draft.deleted_images, before.deleted_images);
  assert.deepEqual(work(product, { operation: 'get' }), image_draft);
  assert.equal(saveCurrent(product, image_draft).changed, false);
  // Both versions end at revision 2: each was added once and edited once. Switching, reading and
  // saving unchanged content must not raise the number.
  assert.deepEqual(
    list(product.preparation).map(entry => [entry.plan_name, entry.current_revision, entry.origin_plan_id]),
    [
      ['当前图片规划', 2, null],
      ['春节版', 2, image_plan_id],
    ],
  );
  assert.equal(plan.operation_id, 'a');
});

test('images that templates draw come back, too, and can be designed in another version', () => {
  const product = testPlannedProduct();
  work(product, { operation: 'create' });
  work(product, { operation: 'generate' });
  edit(product, ({ images, deleted_images }) => {
    // The last image gets a typed text, the first is removed and the rest are reversed, so the
    // typed one ends up in front.
    (images.at(-1) as ImageSlot).copy = '手写';
    deleted_images.push(...images.splice(0, 1));
    images.reverse();
  });
  const before = draftOf(product);
  const request = { plan_name: '设计版', operation_id: 'a', image_system_version: 2 };
  // Asking for another image_system_version makes `saveAs` plan the images anew instead of copying
  // the draft.
  const { image_draft } = saveAs(product, before, request, planning);
  assert.deepEqual(
    [image_draft.image_system_version, image_draft.count_contract?.final_delivery.main],
    [2, 10],
  );
  const back = switchTo(product, before.image_plan_id).image_draft;
  assert.deepEqual([back.images, back.deleted_images], [before.images, before.deleted_images]);

  const next = { ...testPlannedProduct(), id: 'b'.repeat(64) };
  const [template] = product.preparation.image_plans as [NamedImagePlan];
  const started = createFrom(next, template, {}, planning).image_draft;
  // One image more than the template has left: `createFrom` takes over the counts and the kind of
  // images, not the removal.
  assert.equal(started.images.length, before.images.length + 1);
});

test('a removed image stays removed when others come before it', () => {
  const product = designedProduct();
  // Looks for the image by its text, as its position may change once the facts do.
  const isToys = ({ kind, copy }: ImageSlot) => kind === 'detail' && copy === '玩具收纳';
  edit(product, ({ images, deleted_images }) => {
    deleted_images.push(...images.splice(images.findIndex(isToys), 1));
  });
  const config = compactDraft(draftOf(product));
  const use = product.preparation.facts?.find(({ id }) => id === 'use');
  // Puts a new use in front, which shifts the places of those behind it. The saved config dates
  // from before this change.
  if (use) use.value = `书籍收纳，${use.value}`;
  const { images, deleted_images } = rebuild(product, config);
  assert.deepEqual([images.some(isToys), deleted_images.some(isToys)], [false, true]);
});

test('the seller goes on from a version in production in a version of its own', () => {
  const product = designedProduct();
  const { preparation } = product;
  const first = produce(product, 'v1');
  work(product, { operation: 'create' });
  const second = activeId(product);
  assert.notEqual(second, first);
  // What was adopted stays until images of the new version are.
  const adopted = () => preparation.operation_plan?.adopted?.title;
  assert.equal(adopted(), 'v1');
  const other = saveAs(product, draftOf(product), { plan_name: '其他', operation_id: 'a' }, planning).plan;
  assert.equal(adopted(), 'v1');
  switchTo(product, second);
  produce(product, 'v2');

  // The order matters. An open version takes over the production of the version left for it, so
  // the last one reports 'v2' after `second`, though it was saved while 'v1' was adopted.
  const seen = [first, second, other.image_plan_id].map(id => {
    const { image_draft } = switchTo(product, id);
    return [image_draft.plan_name, image_draft.plan_readonly, image_draft.version_id, adopted()];
  });
  assert.deepEqual(seen, [
    ['当前图片规划', true, 'v1', 'v1'],
    ['当前图片规划 2', true, 'v2', 'v2'],
    ['其他', false, undefined, 'v2'],
  ]);
  const { image_draft } = switchTo(product, first);
  // Images may still be on their way.
  saveAs(product, image_draft, { plan_name: '夏季', operation_id: 'b' }, planning);
  assert.equal(adopted(), 'v1');
  switchTo(product, first);
  // The draft carries the version_id of the frozen version but other images, so it is refused. The
  // unchanged draft on the next line passes.
  assert.throws(() => saveCurrent(product, { ...image_draft, images: [] }), { code: 'image_plan_readonly' });
  assert.equal(saveCurrent(product, image_draft).changed, false);

  // A client may reopen a version and order images from it at once.
  preparation.operation_plan = operate(product, { operation: 'create' }, planning).operation_plan;
  // The active version is still the frozen first one. Saving a finished draft with 'v3' instead of
  // 'v1' adds a third version and freezes it at once.
  produce(product, 'v3');
  const third = preparation.image_plans?.at(-1);
  assert.deepEqual(
    [third?.plan_name, third?.readonly, third?.origin_plan_id],
    ['当前图片规划 3', true, first],
  );
});

test('a version keeps what is made from it after it was saved', () => {
  const product = designedProduct();
  const { preparation } = product;
  const first = produce(product, 'v1');
  preparation.operation_plan = { ...preparation.operation_plan, image_request_id: 'order' };
  // The order was noted on the product's plan after 'v1' had been saved. Leaving that version
  // writes it into its production_link, from which the later switch restores it.
  work(product, { operation: 'create' });
  produce(product, 'v2');
  switchTo(product, first);
  assert.equal(preparation.operation_plan?.image_request_id, 'order');
});

test('a repeated request finds the version that it has made', () => {
  const product = designedProduct();
  const draft = draftOf(product);
  const request = { plan_name: ' 春节版 ', description: '红色', operation_id: 'a', image_system_version: 2 };
  const { plan } = saveAs(product, draft, request, planning);
  // The name differs only in surrounding spaces, which are cut off before the digest is taken, so
  // this counts as the same request. A changed description does not.
  const again = saveAs(product, draft, { ...request, plan_name: '春节版' }, planning);
  assert.deepEqual([again.plan, again.changed], [plan, false]);
  assert.throws(() => saveAs(product, draft, { ...request, description: '蓝色' }, planning), {
    message: '本次另存内容已变化，请保留编辑并重新打开另存对话框',
  });

  const next = { ...testPlannedProduct(), id: 'b'.repeat(64) };
  const started = createFrom(next, plan, { operation_id: 'image-entry-1' }, planning);
  const { origin_plan_id, origin_product_id, plan_name, clone_mode } = started.plan;
  assert.deepEqual(
    [origin_plan_id, origin_product_id, plan_name, clone_mode],
    [plan.image_plan_id, product.id, '春节版', 'create_from_existing_plan'],
  );
  assert.deepEqual(
    started.image_draft.images.map(({ id }) => id),
    draft.images.map(({ id }) => id),
  );
  assert.equal(createFrom(next, plan, { operation_id: 'image-entry-1' }, planning).changed, false);
  assert.equal(next.preparation.image_plans?.length, 1);
});

test('a version opens also when the product has lost what it was planned from', () => {
  const product = designedProduct();
  edit(product, ({ images }) => {
    (images[1] as ImageSlot).copy = '手写';
  });
  const config = compactDraft(draftOf(product));
  // Without photos and SKUs no image can be planned. Each is reported as failed but kept, so the
  // typed text survives being stored and rebuilt once more.
  const poorer: PlannedProduct = { ...product, sources: [], form: { ...product.form, skus: [] } };
  const draft = rebuild(poorer, config);
  assert.equal(draft.refresh_failures?.length, draft.images.length);
  const later = rebuild(product, compactDraft(draft));
  assert.equal(later.images[1]?.copy, '手写');
});

test('texts from outside are checked', () => {
  const product = designedProduct();
  const valid = { plan_name: '春节版', operation_id: 'a' };
  const cases: [request: object, code: string][] = [
    [{ plan_name: undefined }, 'image_plan_name_required'],
    [{ plan_name: ['春节版'] }, 'image_plan_name_required'],
    [{ plan_name: '  ' }, 'image_plan_name_required'],
    [{ plan_name: '名'.repeat(81) }, 'image_plan_text_limit'],
    [{ description: {} }, 'image_plan_description_invalid'],
    [{ description: '字'.repeat(1001) }, 'image_plan_text_limit'],
    [{ operation_id: '../a' }, 'image_plan_operation_invalid'],
    [{ operation_id: 7 }, 'image_plan_operation_invalid'],
    [{ image_system_version: '2' }, 'image_plan_version_invalid'],
  ];
  for (const [change, code] of cases)
    assert.throws(() => saveAs(product, draftOf(product), { ...valid, ...change }, planning), { code });
  assert.throws(() => switchTo(product, {}), { code: 'image_plan_not_found' });
  assert.throws(() => saveCurrent(product, null), { message: '请先创建图片规划' });
  assert.throws(() => createFrom(product, {} as NamedImagePlan, valid, planning), {
    code: 'image_plan_template_invalid',
  });
  // Each refusal comes before a version is added, so only the one from the setup exists.
  assert.equal(product.preparation.image_plans?.length, 1);
});

function designedProduct(): PlannedProduct {
  const product = testPlannedProduct();
  work(product, { operation: 'create', image_system_version: 2 });
  return product;
}

/** Carries out an operation and saves its draft, as the product's job does. */
function work(product: PlannedProduct, request: DraftRequest): ImageDraft {
  product.preparation.operation_plan = operate(product, request, planning).operation_plan;
  return saveCurrent(product, draftOf(product)).image_draft;
}

function edit(product: PlannedProduct, change: (lists: Lists) => void): void {
  // Works on a clone, so the stored draft changes through the 'save' operation alone.
  const { images, deleted_images } = structuredClone(draftOf(product));
  change({ images, deleted_images });
  work(product, { operation: 'save', patch: { images, deleted_images } });
}

/** Orders images from the active version, and adopts them. Returns the version's id. */
function produce(product: PlannedProduct, version_id: string): string {
  const { preparation } = product;
  if (draftOf(product).state) return activeId(product);
  const image_draft: ImageDraft = { ...draftOf(product), state: 'promoted', version_id };
  // `adopted` must be set before saving, since that is when the production is noted on the frozen
  // version.
  preparation.operation_plan = { ...preparation.operation_plan, image_draft, adopted: { title: version_id } };
  saveCurrent(product, image_draft);
  return activeId(product);
}

function draftOf({ preparation }: PlannedProduct): ImageDraft {
  return preparation.operation_plan?.image_draft as ImageDraft;
}

function activeId({ preparation }: PlannedProduct): string {
  return preparation.active_image_plan_id ?? '';
}

/** What the seller has decided about the images. */
function handwork(product: PlannedProduct): object {
  const { images, deleted_images } = draftOf(product);
  // Planned texts are left out, as they may follow the product's facts. Only a text marked manual
  // counts.
  const own = ({ id, manual, copy, manual_theme, kind, reference_ids }: ImageSlot) => [
    id,
    manual && copy,
    manual_theme,
    kind !== 'sku' && reference_ids.includes('large'),
  ];
  return { images: images.map(own), deleted_images: deleted_images.map(own) };
}

/**
 * Gives the same numbers for the same seed, so a failure can be repeated. Seed 1 leads to 48271,
 * then 182605794. The product stays far below 2^53, so it is exact; a seed of 0 would yield only
 * zeros.
 */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}
