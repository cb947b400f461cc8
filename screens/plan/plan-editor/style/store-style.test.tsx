/*
 * Runs the style card against a small host kept in memory, from typing a number to binding the
 * plan. `answers` replies to the commands that the screen sends through `window.listingApp`, and
 * works on `profiles`, `refused` and `bound`, which are reset before each test. The helpers press,
 * type and render inside `act`, so effects and answers have settled before the next assertion.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import {
  DEFAULT_VISUAL,
  type StoreStyleProfile,
  type StoreStyleVisual,
} from '../../../../contract/images/store-styles.ts';
import { typeInto } from '../../../kit/test-typing.ts';
import { settleTyping } from '../../../kit/unsaved-texts.ts';
import { createOpenProduct, type OpenProduct } from '../../open-product/index.ts';
import { useEditor } from '../editor.ts';
import { StylePart } from './index.tsx';

interface Save {
  store_id: string;
  base_revision: number;
  visual: StoreStyleVisual;
}

let profiles: StoreStyleProfile[];
/** The store whose style can't be saved. */
let refused: string;
let bound: unknown;

/**
 * Numbers revisions per store from 1, so the second one of s1 gets the digest `s1-2`. Profiles are
 * pushed in rising order, which lets the save find the latest with `findLast`.
 */
function add({ store_id, visual }: Pick<Save, 'store_id' | 'visual'>): StoreStyleProfile {
  const revision = profiles.filter(profile => profile.store_id === store_id).length + 1;
  const visual_digest = JSON.stringify(visual);
  const profile = { store_id, revision, visual, visual_digest, digest: `${store_id}-${revision}` };
  profiles.push(profile as StoreStyleProfile);
  return profile as StoreStyleProfile;
}

const answers: Record<string, (payload: never) => unknown> = {
  'stores.list': () => [
    { record_id: 's1', 店铺编号: 'STORE1', name: '暖屿' },
    { record_id: 's2', 店铺编号: 'STORE2', name: '小满' },
  ],
  'sop.preparation_style_profiles': () => profiles,
  'sop.preparation_style_profile_save': (save: Save) => {
    if (save.store_id === refused) throw new Error('磁盘已满');
    const latest = profiles.findLast(({ store_id }) => store_id === save.store_id);
    // Holds the screen to naming the revision it builds on, with 0 for a store that has none.
    assert.equal(save.base_revision, latest?.revision ?? 0);
    // Saving an unchanged style returns the latest revision and adds none, so a repeated save for
    // all stores leaves finished stores as they were.
    return latest?.visual_digest === JSON.stringify(save.visual) ? latest : add(save);
  },
  'sop.preparation_plan_copy_set': ({ style_profiles }: { style_profiles: unknown }) => {
    bound = style_profiles;
    return productWith(style_profiles);
  },
  'sop.get': () => productWith(undefined),
};

/**
 * The store ids hold a duplicate and an empty entry, and are out of order; the card must make s1
 * and s2 of them.
 */
const productWith = (style_profiles: unknown) => ({
  id: 'p',
  state: 'editing',
  revision: 1,
  form: { store_ids: ['s2', 's1', 's2', ''] },
  preparation: {
    revision: 1,
    operation_plan: { revision: 1, state: '待审核方案', proposed: { style_profiles } },
  },
});

Object.assign(window, {
  listingApp: {
    // The clone keeps the screen from sharing objects with `profiles`, so a later push can't show
    // up without a read. Being async, it also turns a thrown error into a rejected promise.
    invoke: async (type: string, payload: never) => structuredClone(await answers[type]?.(payload)),
  },
});

const root = createRoot(document.getElementById('root') as HTMLElement);
beforeEach(() => {
  profiles = [];
  refused = '';
  bound = undefined;
});
afterEach(() => act(async () => root.render(null)));

function Part({ product }: { product: OpenProduct }) {
  // The editor is undefined until the product was read, and then nothing is rendered.
  const editor = useEditor({ product, go() {}, navigate: async () => true });
  return editor && <StylePart editor={editor} />;
}

async function open(): Promise<OpenProduct> {
  const product = createOpenProduct('p', async () => true);
  await product.read();
  await show(product);
  return product;
}
const show = (product: OpenProduct) => act(async () => root.render(<Part product={product} />));
const button = (label: string) =>
  document.querySelector(`[data-action-label="${label}"]`) as HTMLButtonElement;
const press = (label: string) => act(async () => button(label).click());
/**
 * Three fields carry this class; the first one is the minimum share.
 */
const field = () => document.querySelector('.style-percent input') as HTMLInputElement;
/**
 * Settles the typing at once, so the tests needn't wait for the pause after which a field sends
 * its text.
 */
async function enter(text: string): Promise<void> {
  await act(async () => field().focus());
  await typeInto(field(), text);
  await act(async () => settleTyping());
}
const says = (text: string) => assert.match(document.body.textContent, new RegExp(text));
const BIND = '采用各店铺最新视觉风格版本';

test('one style is saved for all stores, and the plan then follows it', async () => {
  const product = await open();
  await enter('30');
  assert.ok(button(BIND).disabled);
  // What isn't saved outlasts the drawer.
  await act(async () => root.render(null));
  // The same product is shown again with a new card, so the 30 can only come from the unsaved
  // input that the product keeps.
  await show(product);
  assert.equal(field().value, '30');

  // s2 is saved second, so s1 already has its revision when the failure comes. The second press
  // then adds a revision for s2 only, which leaves two in all.
  refused = 's2';
  await press('用于全部 2 家店铺');
  says('已保存 1 家店铺。ST2 · 小满没有保存：磁盘已满');
  refused = '';
  await press('用于全部 2 家店铺');
  assert.deepEqual(
    profiles.map(({ store_id, visual }) => [store_id, visual.subject_ratio.min]),
    [
      ['s1', 0.3],
      ['s2', 0.3],
    ],
  );
  // Each saved store drops its own row of unsaved edits, so nothing may be left after both.
  assert.equal(product.hasUnsavedEdits(), false);
  await press(BIND);
  assert.deepEqual(
    (bound as StoreStyleProfile[]).map(({ store_id, revision }) => [store_id, revision]),
    [
      ['s1', 1],
      ['s2', 1],
    ],
  );
  says('方案的图片按店铺现在的风格制作');
});

test('a style out of range is not saved, and stores that disagree are not followed', async () => {
  add({ store_id: 's1', visual: DEFAULT_VISUAL });
  add({ store_id: 's2', visual: { ...DEFAULT_VISUAL, background: '#f5f5f5' } });
  await open();
  says('各店铺的风格不一致');
  assert.ok(button(BIND).disabled);
  // 90 becomes 0.9, above the 0.85 that the minimum may reach.
  await enter('90');
  says('主体占比或安全边距超出允许范围');
  assert.ok(button('保存风格').disabled);

  // Nobody knows which number is meant.
  await enter('27');
  // The 27 before it is a valid edit and keeps the save button enabled, so only the unreadable
  // text can stop this save. The text stays in the field, which gets the focus.
  await enter('3,5');
  await press('保存风格');
  assert.deepEqual([profiles.length, document.activeElement, field().value], [2, field(), '3,5']);
  await press('放弃修改');
  // Dropping the edit goes back to the saved style, whose minimum of 0.25 shows as 25.
  assert.equal(field().value, '25');
  await enter('３５%');
  await press('保存风格');
  assert.equal(profiles.at(-1)?.visual.subject_ratio.min, 0.35);
});
