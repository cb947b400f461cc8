import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageDraft, NamedImagePlan } from '../../../contract/image-plans.ts';
import type { ImageSlot } from '../../../contract/image-suite.ts';
import type { PlannedProduct } from '../planned-product.ts';
import { operate } from '../sop-image-workbench/index.ts';
import { testPlannedProduct } from '../test-planned-product.ts';
import { createFrom, list, saveAs, saveCurrent, switchTo } from './index.ts';

type Request = Parameters<typeof operate>[1];
const planning: Parameters<typeof operate>[2] = { capture: plan => plan };

/** Carries out an operation on the draft and saves it, as the product's job does. */
function work(product: PlannedProduct, request: Request): ImageDraft {
  product.preparation.operation_plan = operate(product, request, planning).operation_plan;
  saveCurrent(product, draftOf(product));
  return draftOf(product);
}

function draftOf({ preparation }: PlannedProduct): ImageDraft {
  return preparation.operation_plan?.image_draft as ImageDraft;
}

function edit(
  product: PlannedProduct,
  change: (lists: Pick<ImageDraft, 'images' | 'deleted_images'>) => void,
) {
  const { images, deleted_images } = structuredClone(draftOf(product));
  const patch = { images, deleted_images };
  change(patch);
  return work(product, { operation: 'save', patch });
}

function designedProduct(): PlannedProduct {
  const product = testPlannedProduct();
  work(product, { operation: 'create', image_system_version: 2 });
  return product;
}

test('no sequence of versions loses what the seller has made', () => {
  for (let seed = 1; seed <= 8; seed++) {
    const random = randomNumbers(seed);
    const pick = <T>(from: T[]): T => from[Math.floor(random() * from.length)] as T;
    const product = designedProduct();
    const { preparation } = product;
    /** What each version must show, by its id. */
    const expected = new Map<string, unknown>();
    const frozen = new Map<string, string>();
    const steps: string[] = [];
    const changeable = (images: ImageSlot[]) => images.filter(({ kind }) => kind !== 'sku');

    const actions: Record<string, () => void> = {
      write: () =>
        edit(product, ({ images }) => {
          pick(changeable(images)).copy = pick(['可折叠', '带盖', '衣物收纳', `手写${steps.length}`]);
        }),
      wish: () =>
        edit(product, ({ images }) => {
          pick(images).manual_theme = `想要${steps.length}`;
        }),
      remove: () =>
        edit(product, ({ images, deleted_images }) => {
          const removed = pick(changeable(images));
          images.splice(images.indexOf(removed), 1);
          deleted_images.push(removed);
        }),
      move: () =>
        edit(product, ({ images }) => {
          images.push(...images.splice(Math.floor(random() * images.length), 1));
        }),
      saveAs: () => {
        const request = {
          plan_name: `规划${steps.length}`,
          operation_id: `o${steps.length}`,
          image_system_version: 2,
        };
        saveAs(product, draftOf(product), request, planning);
      },
      switchTo: () => switchTo(product, pick(preparation.image_plans ?? []).image_plan_id),
      changeProduct: () => {
        pick(preparation.facts?.slice(1) ?? []).value += `，新${steps.length}`;
      },
      produce: () => {
        const record = { ...preparation.operation_plan };
        const draft = draftOf(product);
        record.image_draft = { ...draft, state: 'promoted', version_id: `v${steps.length}` };
        preparation.operation_plan = { ...record, adopted: { title: `v${steps.length}` } };
        saveCurrent(product, record.image_draft);
      },
    };
    for (let step = 0; step < 25; step++) {
      const before = draftOf(product);
      const name = pick(Object.keys(actions));
      steps.push(name);
      const isEdit = ['write', 'wish', 'remove', 'move'].includes(name);
      if (isEdit && before.state) work(product, { operation: 'create' });
      actions[name]?.();

      const active = preparation.active_image_plan_id ?? '';
      const told = `seed ${seed}: ${steps.join(', ')}`;
      const made = handwork(draftOf(product));
      if (name === 'saveAs') assert.deepEqual(made, handwork(before), told);
      if (name === 'switchTo') assert.deepEqual(made, expected.get(active), told);
      expected.set(active, made);
      for (const plan of preparation.image_plans ?? []) {
        if (!plan.readonly) continue;
        const snapshot = JSON.stringify([plan.readonly_snapshot, plan.production_link?.adopted]);
        assert.equal(snapshot, frozen.get(plan.image_plan_id) ?? snapshot, told);
        frozen.set(plan.image_plan_id, snapshot);
      }
    }
  }
});

/** What the seller has decided about the images. */
function handwork({ images, deleted_images }: ImageDraft) {
  const own = ({ id, manual, copy, manual_theme }: ImageSlot) => [id, manual && copy, manual_theme];
  return { images: images.map(own), deleted_images: deleted_images.map(own) };
}

function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}
