/*
 * Renders the one-click section against a faked host and checks what the seller can read and press
 * in many situations of a set. The set isn't handed to the component: sectionWith puts it behind
 * the status command, the component reads it once it is mounted, and the assertions look at the
 * text and buttons that come of it. One test calls openStep directly, without rendering. The
 * rendering tests share the single #root element, so each of them unmounts before the next root is
 * created there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import {
  type OneclickSet,
  type OneclickSlot,
  RAISE_LIMIT,
} from '../../../../contract/images/oneclick-set.ts';
import { typeInto } from '../../../kit/test-typing.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import { OneClickImages } from './index.tsx';
import { openStep } from './set-phases.ts';
import type { SetState } from './set-state.ts';

// Code that scrolls to a field or button during a test finds a function that does nothing, so the
// tests don't depend on scrolling in the DOM they run in.
Element.prototype.scrollIntoView = () => {};

/**
 * Ids are random, so several slots in one set stay distinct although they share order 1 and the
 * title. What a test passes comes last and wins.
 */
const slot = (more: Partial<OneclickSlot> = {}): OneclickSlot => ({
  id: crypto.randomUUID(),
  order: 1,
  title: '锁鲜',
  subtitle: '',
  labels: [],
  state: 'planned',
  selected: true,
  ...more,
});
/**
 * Overrides still win over the finished state, which is how the sample case turns it into
 * sample_completed and keeps the image.
 */
const made = (more: Partial<OneclickSlot> = {}) =>
  slot({ state: 'completed', image_path: '/a.png', preview: 'data:image/png;base64,', ...more });

/**
 * Of the 10 yuan for all sets 4.2 are spent, so 10 − 4.2 = 5.80 remain. That is less than the 8
 * for one set, hence 最多花 5.80 元 in the cases. With total_cny at 9.9 just 0.10 remains, less than
 * redo_cny.
 */
const BEFORE: OneclickSet = {
  status: 'not_started',
  stage_text: '',
  slots: [],
  missing: [],
  estimate_cny: 3.5,
  estimate_minutes: 8,
  redo_cny: 0.35,
  edit_cny: 0.12,
  spent_cny: 0,
  reserved_cny: 0,
  unclear_cny: 0,
  budget_cny: 8,
  total_cny: 4.2,
  set_cap_cny: 8,
  total_cap_cny: 10,
  channel: { id: 'own', name: '火山方舟' },
};
/**
 * The part in brackets is cut from what the seller reads, so the cases expect 商品用途 alone.
 */
const USAGE = { label: '商品用途（在商品事实里写“用途”）', target: 'plan-basic' } as const;
/**
 * Two of three images are made, and one of these two is selected. From this come 已完成 2/3 张, 已选 1 张
 * and 还有 1 张没有制作 in the cases.
 */
const SET: OneclickSet = {
  ...BEFORE,
  set_id: 'one',
  status: '等你确认',
  copy_confirmed: true,
  can_retry: true,
  can_accept: true,
  slots: [made(), made({ selected: false }), slot({ selected: false })],
};
/**
 * The notice recognises a spending limit by this ending. It cuts the ending and the comma before
 * it, and 怎样调高 follows in their place.
 */
const limit = `已到费用上限，停在第3张图片。所有套图累计上限10元，${RAISE_LIMIT}`;
/**
 * The cast allows an incomplete check: the notice needs just the label of its button from it.
 */
const unclear = { attempt_id: 'a', calls: [], prompt: { action: '重发请求' } } as never;

test('the seller reads how far the images are and what they cost, and has one next step', async () => {
  // The third entry is the label of the primary button, empty when there must be none. The fourth
  // lists the labels of all buttons in page order, the primary one included, and is not checked
  // where it is left out.
  const cases: [set: OneclickSet, text: RegExp, step: string, others?: string][] = [
    [BEFORE, /预计约 3.50 元 · 8 分钟 · 最多花 5.80 元 · 由你的“火山方舟”付费/, '', '设置 生成一键主图'],
    [
      { ...BEFORE, missing: [USAGE] },
      /8 分钟 · 先补齐资料：商品用途去补资料/,
      '',
      '去补资料 设置 生成一键主图',
    ],
    [{ ...BEFORE, total_cny: 9.9 }, /剩下的 0.10 元不够做一张图片/, '', '怎样调高 设置 生成一键主图'],
    [{ ...BEFORE, channel: undefined }, /还没有能用的图片渠道/, '', '添加渠道'],
    [
      {
        ...SET,
        copy_confirmed: false,
        slots: [slot(), slot({ state: 'blocked', blocking_reason: '缺尺寸' })],
      },
      /标题宜 4 至 6 个字 · 副标题宜 5 至 8 个字.*不制作：缺尺寸.*1 张图片 · 预计约 0.35 元/,
      '确认，开始出图',
    ],
    [
      {
        ...SET,
        copy_confirmed: false,
        error: '文案编辑已经做好，但没有说明费用',
        error_code: 'UNKNOWN_USAGE',
      },
      /^一键主图等你确认图片上的文字.*没有说明费用/,
      '确认，开始出图',
      '设置 确认，开始出图',
    ],
    [{ ...SET, status: '生成中', working: true }, /生成中已完成 2\/3 张 · 已用/, '', '暂停 取消'],
    [{ ...SET, paused: true }, /已暂停.*已选 1 张还有 1 张没有制作 · 预计约 0.35 元/, '继续'],
    [
      { ...SET, total_cny: 9.9, error: limit, error_code: 'BUDGET_LIMIT' },
      /所有套图累计上限10元怎样调高重试.*没有制作的 1 张不会放进商品/,
      '确认并放进商品',
    ],
    [
      { ...SET, total_cap_cny: 20, error: limit, error_code: 'BUDGET_LIMIT' },
      /费用上限已经调整，可以接着制作继续/,
      '确认并放进商品',
    ],
    [
      {
        ...SET,
        error: '请求结果不明',
        error_code: 'UNKNOWN_OUTCOME',
        recovery_check: unclear,
        unclear_cny: 0.38,
      },
      /另有 0.38 元可能已扣.*重发请求/,
      '确认并放进商品',
    ],
    [
      {
        ...SET,
        sample_requested: true,
        sample_done: true,
        paused: true,
        slots: [made({ state: 'sample_completed' }), slot()],
      },
      /小样做好了，请核对商品大小/,
      '继续整套',
    ],
    // The seller judges whether the paid images still fit.
    [
      { ...SET, budget_cny: 0.6, input_changed: true },
      /商品资料已变化，请核对原图后再开始.*最多花 5.80 元另做一套/,
      '',
      '设置 仍放进商品 另做一套',
    ],
    [
      { ...SET, error: '还没有可用的图片渠道，请先填写图片服务的密钥' },
      /这次没有完成.*添加渠道/,
      '确认并放进商品',
    ],
    [
      { ...SET, status: '已完成', unclear_cny: 0.38 },
      /已完成1 张已放进商品 · 共花 0.00 元 · 另有 0.38 元可能已扣/,
      '',
      '查看图片',
    ],
  ];
  for (const [set, text, step, others] of cases) {
    const root = createRoot(document.getElementById('root') as HTMLElement);
    // The async act also waits for the effect that reads the set and for the render that follows
    // its answer.
    await act(async () => root.render(sectionWith(set)));
    const shown = document.getElementById('root')?.textContent ?? '';
    assert.match(shown, text);
    // Internal English words from an error or a field name must not reach the seller.
    assert.doesNotMatch(shown, /config|budget/);
    const buttons = [...document.querySelectorAll<HTMLElement>('#root [data-action-label]')];
    const main = buttons.filter(({ dataset }) => dataset.uiRole === 'primary');
    // Two primary buttons would be joined with a comma and fail, so this also proves that there is
    // one at most.
    assert.equal(main.map(button => button.textContent).join(), step);
    if (others) assert.equal(buttons.map(({ textContent }) => textContent).join(' '), others);
    await act(async () => root.unmount());
  }
});

test('once the product is being published, its images can only be looked at', async () => {
  const root = createRoot(document.getElementById('root') as HTMLElement);
  // A paused set would otherwise offer 继续. The state executing makes the editor not editable, and
  // the buttons have to go with it.
  await act(async () => root.render(sectionWith({ ...SET, paused: true }, {}, { state: 'executing' })));
  assert.match(document.getElementById('root')?.textContent ?? '', /^一键主图未采用已完成 2\/3 张/);
  assert.equal(document.querySelector('#root [data-action-label]'), null);
  await act(async () => root.unmount());
});

test('images that the seller has taken out of the listing don’t count as being there', async () => {
  // The receipt names both images, but the second now has the category unused. So 2 were put into
  // the listing and 1 is still there.
  const assets = ['main', 'unused'].map((category, index) => ({ category, sha256: String(index) }));
  const preparation = { revision: 1, oneclick_main_receipts: { s: { assets } } };
  const accepted = { ...SET, set_id: 's', status: '已完成' as const, slots: [made(), made()] };
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () => root.render(sectionWith(accepted, {}, { preparation, assets })));
  assert.match(document.getElementById('root')?.textContent ?? '', /2 张已放进商品 · 商品里还有 1 张 · 共花/);
  await act(async () => root.unmount());
});

test('a set that the seller has cancelled waits for them only as long as it has images', () => {
  const stepOf = (set: OneclickSet) => openStep({ set } as SetState);
  const unmade = { ...SET, slots: [slot()] };
  // Both finished images of SET count, although one isn't selected. A cancelled set without an
  // image leaves no step open.
  assert.deepEqual([unmade, { ...unmade, cancelled: true }, { ...SET, cancelled: true }].map(stepOf), [
    '一键主图等你确认',
    undefined,
    '2 张一键主图做好了，还没有放进商品',
  ]);
});

test('the seller reads which main images stay behind the new ones', async () => {
  // Three main images of different origin: one is among the listed photos, one is in the receipt
  // of an earlier set, and one is in neither. The line must count 1 of the three as staying, not
  // 3.
  const assets = ['photo', 'earlier', 'planned'].map(sha256 => ({ category: 'main', sha256 }));
  const [photo, earlier] = assets;
  const preparation = {
    revision: 1,
    listed_photos: [photo],
    oneclick_main_receipts: { s: { assets: [earlier] } },
  };
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () => root.render(sectionWith(SET, {}, { preparation, assets })));
  assert.match(document.getElementById('root')?.textContent ?? '', /已选 1 张，放在原有 1 张主图前面/);
  await act(async () => root.unmount());
});

test('the seller says in place what the product is used for, and it becomes one of its facts', async () => {
  const facts: string[] = [];
  // An edit can come as a value or as a function of the earlier edits. The function gets an empty
  // object here, as nothing is unsaved.
  const editData: OpenProduct['editData'] = change => {
    const changed = typeof change === 'function' ? change({}) : change;
    for (const { field, value, status } of changed.facts ?? []) facts.push(`${field} ${value} ${status}`);
  };
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () => root.render(sectionWith({ ...BEFORE, missing: [USAGE] }, { editData })));
  // The click opens the notice and moves the focus into its field, which the next lines rely on.
  await act(async () => document.querySelector<HTMLElement>('[data-action-label=去补资料]')?.click());
  const field = document.querySelector<HTMLInputElement>('[aria-label=商品用途]');
  assert.equal(document.activeElement, field);
  await typeInto(field as HTMLInputElement, '收纳换季衣物');
  // Leaving the field is what sends the text, so 保存 needn't be clicked. The single entry expected
  // below shows that it is sent once.
  await act(async () => field?.blur());
  assert.deepEqual(facts, ['用途 收纳换季衣物 confirmed']);
  await act(async () => root.unmount());
});

/**
 * The argument more replaces members of the product, and known replaces members of the job, such
 * as its state or assets.
 */
function sectionWith(set: OneclickSet, more: Partial<OpenProduct> = {}, known: object = {}) {
  const answers: Record<string, unknown> = {
    'app.info': { image_simulation: false },
    'sop.preparation_oneclick_status': { ok: true, set },
  };
  // The host's answers are replaced at every call. A command without an entry gets undefined.
  Object.assign(window, { listingApp: { invoke: async (type: string) => answers[type] } });
  const unnamed = { revision: 1, preparation: { revision: 1 }, assets: [], state: 'editing', ...known };
  // A new id for each rendering keeps page state that is stored under the job's id, such as open
  // settings, from reaching the next case.
  const job = { id: crypto.randomUUID(), ...unnamed };
  const editable = job.state === 'editing';
  const product = { id: job.id, state: () => ({ job, unsaved: {} }), ...more };
  const editor = { product, job, state: { job, editable, work: null }, navigate: async () => true };
  return <OneClickImages editor={editor as unknown as Editor} />;
}
