/*
 * Tests the texts that the seller is asked to agree to, and that only the second button agrees. A
 * fake `ask` stands in for the desktop, and `asked` hands back the question it received. One
 * listing and one pending action serve as base requests, which the tests vary by mode, time or
 * hostile text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Question } from '../../platform/desktop/index.ts';
import type { ListingConfirmation, PendingActionConfirmation } from '../collaborators.ts';
import { confirmationDialogs } from './confirmation-dialogs.ts';

const sku = { code: '', image: '' };
/**
 * The override for `rec1` changes only the price of `s2`, so its stock of 50 must remain. The
 * price of 1 belongs to `rec2` and mustn't appear. The stock of 0 has to show as 0.
 */
const listing: ListingConfirmation = {
  mode: 'execute',
  title: '浴室地垫',
  store_ids: ['rec1'],
  store_name: '清风家居',
  revision: 3,
  form: {
    publish_date: '2026-03-14',
    category1: '家居',
    category2: '地垫',
    skus: [
      { ...sku, id: 's1', value1: '白色', value2: '大号', price: 19.9, stock: 0 },
      { ...sku, id: 's2', value1: '蓝色', value2: '', price: 21, stock: 50 },
    ],
    store_overrides: { rec1: { s2: { price: 18.5 } }, rec2: { s1: { price: 1 } } },
  },
  assets: [{ id: 'a1', name: '1.png', category: 'main', file: '1.png', sha256: '' }],
  warnings: ['蓝色低于店铺最低价'],
};
/**
 * The time is built from local parts, with month 2 meaning March, so 20:05 is expected in whatever
 * time zone the test runs.
 */
const pending: PendingActionConfirmation = {
  mode: 'pending-action',
  action: 'v2_pending_start',
  product: '浴室地垫',
  parts: [
    { store_names: ['清风家居', '小满厨房'], links: [{ display_index: 1, title: '加厚浴室地垫' }] },
    { store_names: ['清风家居'], links: [{ display_index: 3, title: '吸水\n浴室地垫' }] },
  ],
  scheduled_at: new Date(2026, 2, 14, 20, 5).toISOString(),
};

async function asked(request: ListingConfirmation | PendingActionConfirmation): Promise<Question> {
  const questions: Question[] = [];
  // `push` returns the new length, here 1, which counts as agreeing; only the question matters
  // here.
  await confirmationDialogs({ ask: async question => questions.push(question) })(request);
  assert.ok(questions[0]);
  return questions[0];
}

test('the seller agrees only with the second button', async () => {
  for (const request of [listing, pending]) {
    for (const index of [0, 1])
      assert.equal(await confirmationDialogs({ ask: async () => index })(request), index === 1);
  }
});

test('a listing is shown with the prices and the stock that its store gets', async () => {
  const { message, detail = '', buttons } = await asked(listing);
  assert.match(message, /^清风家居 · 浴室地垫\n/);
  // The closing note is cut off. The range starts at 18.50, since the store's price replaces the
  // 21 of `s2`.
  assert.deepEqual(detail.split('\n').slice(0, -1), [
    '店铺编号：rec1',
    '发布日期：2026-03-14',
    '类目：家居 → 地垫',
    '共 2 个SKU，售价 18.50 ~ 19.90 元',
    '白色 / 大号：¥19.9 · 库存 0',
    '蓝色：¥18.5 · 库存 50',
    '',
    '素材1张；请先在现有商品资料预览中核对图片。',
    '蓝色低于店铺最低价',
  ]);
  assert.deepEqual(buttons, ['返回检查', '资料及低价已核对，执行上架']);

  const binding = await asked({ ...listing, mode: 'prepare_bind' });
  assert.match(binding.message, /不会上架/);
  assert.doesNotMatch(binding.buttons[1] ?? '', /执行上架/);
});

test('a text from outside can neither begin a new line nor change how a price is read', async () => {
  // The name carries a false price, a line break and U+202E, which reverses the direction of the
  // text after it.
  const turned = {
    ...sku,
    id: 's1',
    value1: '蓝色：¥99 · 库存 1\n白色\u202e',
    value2: '',
    price: 12.93,
    stock: 1,
  };
  const { message, detail = '' } = await asked({
    ...listing,
    title: '地垫\n确认后只创建商品记录，不会上架。',
    form: { skus: [turned] },
  });
  // The title has a line break of its own, but only the one before the purpose may remain.
  assert.deepEqual(message.split('\n').length, 2);
  // The false price stays on the same line as the real one, 12.93, which comes last.
  assert.ok(detail.includes('\n蓝色：¥99 · 库存 1 白色：¥12.93 · 库存 1\n'));
});

test('a start that another program wants is shown with its time, and each link with its stores', async () => {
  const { message, detail = '', buttons } = await asked(pending);
  assert.equal(message, '其他程序请求启动上架\n浴室地垫');
  assert.deepEqual(detail.split('\n').slice(0, -2), [
    '时间：2026-03-14 20:05 自动开始',
    '店铺：清风家居、小满厨房',
    '链接 1：加厚浴室地垫',
    '店铺：清风家居',
    '链接 3：吸水 浴室地垫',
  ]);
  assert.deepEqual(buttons, ['返回检查', '同意启动上架']);

  // No time means two things: a start begins at once, while an update cancels the schedule.
  const start = { ...pending, scheduled_at: null };
  assert.match((await asked(start)).detail ?? '', /^时间：马上开始/);
  const unplanned = await asked({ ...start, action: 'v2_pending_update' });
  assert.match(unplanned.message, /请求取消定时/);
  assert.match(unplanned.detail ?? '', /^时间：不再自动开始/);
});
