/*
 * Mounts the real page and drives it with clicks and typing against a faked window.listingApp. The
 * fake answers the reading commands with fixed data and keeps the payload of any other command in
 * a list, on which the test then asserts. Toasts, stored ticks and the fake must be in place
 * before the page's module is loaded, because it builds its state on loading. That state outlives
 * each mounted page, so the second test starts with what the first has chosen.
 */
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type { MaterialsImport, ProductMaterials } from '../../contract/materials.ts';
import { SETUP_REQUIRED_PHRASE } from '../../contract/recognized-messages.ts';
import { clearCommandCache } from '../kit/cache.ts';
import { typeInto } from '../kit/test-typing.ts';

const COUNTS = { main_count: 1, detail_count: 2, sku_count: 0, qualification_count: 0, total: 3 };
const PRODUCTS: ProductMaterials[] = ['SP-0001', 'SP-0002', 'SP-0003'].map(product_code => {
  return { product_code, name: `商品 ${product_code}`, ...COUNTS };
});

// A toast would go on counting down, frame by frame, after its test.
const toasts: unknown[] = [];
// These are the three types an outcome can have, and its type is used as the method name.
for (const kind of ['success', 'warning', 'error'] as const)
  mock.method(message, kind, (text: unknown) => void toasts.push(text));
// Dialogs from antd's static methods are rendered outside the page's own provider, so motion has
// to be turned off for them separately.
ConfigProvider.config({
  holderRender: dialog => <ConfigProvider theme={{ token: { motion: false } }}>{dialog}</ConfigProvider>,
});

const sent: MaterialsImport[] = [];
/**
 * Each test sets these before the page or the button needs them.
 */
let readStores: () => Promise<unknown>;
let answer: () => Promise<unknown>;
Object.assign(window, {
  listingApp: {
    async invoke(type: string, payload: MaterialsImport) {
      if (type === 'materials.list') return { items: PRODUCTS, description: '打开文件夹' };
      if (type === 'stores.list') return readStores();
      if (type === 'stores.samples') return { samples: false };
      sent.push(payload);
      return answer();
    },
  },
});

// A product that was ticked in an earlier session, and one that has been deleted since.
localStorage.setItem('materials.selected', '["SP-0002","SP-0009"]');
/**
 * A static import would be hoisted above the setup, and the stored ticks would be read before they
 * are written.
 */
const { MaterialsPage } = await import('./materials-page.tsx');

const place = document.getElementById('root') as HTMLElement;
let root: Root;
/**
 * Waits a little real time inside act, so that pending promises and the renders they cause are
 * done.
 */
const settle = () => act(() => new Promise<void>(done => setTimeout(done, 20)));

async function open(): Promise<void> {
  root = createRoot(place);
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <MaterialsPage navigate={async () => true} />
      </ConfigProvider>,
    ),
  );
}
afterEach(() => act(async () => root.unmount()));

/**
 * Searches the whole document, since dialogs stand outside the page's root. A target that isn't
 * found is passed over silently, so the assertions after it have to notice.
 */
async function click(target: string): Promise<void> {
  await act(async () => document.querySelector<HTMLElement>(target)?.click());
  await settle();
}
const START = '[data-action-label=处理并写入飞书]';
const AGREE = '.ant-modal-confirm [data-ui-role=primary]';
/**
 * textContent joins neighbouring elements without a space, which is why a title can run straight
 * into a product code below.
 */
const says = (text: string) =>
  assert.ok(place.textContent?.includes(text), `${text} in ${place.textContent}`);

test('only ticked products that are listed are sent, and what was chosen stays when the page is left', async () => {
  readStores = async () => [
    { record_id: 'a', code: 'ST01', name: '暖屿家居' },
    { record_id: 'b', code: 'ST02', name: '小满厨房' },
  ];
  await open();
  await settle();
  // SP-0009 is still stored but not listed, so only SP-0002 counts.
  says('3 个商品 · 已选 1');
  // This unticks the only ticked product, so the first start lacks products. The second has two
  // products but no store.
  await click('[aria-label=选择SP-0002]');
  await click(START);
  await click('[aria-label=选择SP-0001]');
  await click('[aria-label=选择SP-0002]');
  await click(START);
  // splice also empties the list of toasts.
  assert.deepEqual([toasts.splice(0), sent], [['请先勾选商品', '请先选择目标店铺'], []]);

  // The number fields stand in the order width, height, quality.
  const [width, , quality] = place.querySelectorAll<HTMLInputElement>('input[inputmode=numeric]');
  assert.ok(width && quality);
  // An emptied width falls back to the usual 800.
  for (const [field, text] of [
    [width, ''],
    [quality, '60'],
  ] as const) {
    await act(async () => field.focus());
    await typeInto(field, text);
    await act(async () => field.blur());
  }
  await act(async () => {
    // antd's Select opens on mousedown, not on click.
    const store = place.querySelector('[aria-label=目标店铺]');
    store?.dispatchEvent(new window.MouseEvent('mousedown', { bubbles: true }));
  });
  await click('.ant-select-item');

  const reason = '第 3 张详情图打不开。';
  answer = async () => ({ count: 1, refused: [{ product_code: 'SP-0001', reason }], small_photos: 3 });
  // The listed products don't say which stores are finished, so the work can't rule out earlier
  // photos and asks first.
  await click(START);
  // A double click asks once.
  await click(START);
  assert.equal(document.querySelectorAll(AGREE).length, 1);
  await click(AGREE);
  const options = { width: 800, height: 800, quality: 60, watermark: '' };
  assert.deepEqual(sent, [{ product_codes: ['SP-0001', 'SP-0002'], store_record_id: 'a', options }]);
  says(`1 成功 · 1 失败SP-0001：${reason}\n3 张原图小于所填尺寸，没有放大。`);

  // The ticks, the store and the outcome are kept outside the component, so they are back without
  // being chosen again.
  await act(async () => root.unmount());
  await open();
  says('3 个商品 · 已选 2');
  says('ST01 · 暖屿家居');
  says('1 成功 · 1 失败');

  // The failure comes after the command was sent, so the notice has to say that images may exist.
  answer = () => Promise.reject(new Error('服务退出(1)'));
  await click(START);
  await click(AGREE);
  says('图片可能已经在 runtime / materials 里');
});

test('without the Feishu connection, the products are shown and nothing can be started', async () => {
  // Drops the answers that the test before has left behind.
  clearCommandCache();
  readStores = () => Promise.reject(new Error(SETUP_REQUIRED_PHRASE));
  await open();
  await settle();
  says('还没有连接飞书');
  says('商品 SP-0003');
  assert.ok(place.querySelector(`${START}:disabled`));
});
