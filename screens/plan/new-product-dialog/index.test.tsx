import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { ConfigProvider } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { typeInto } from '../../kit/test-typing.ts';
import { ProductPlanDialog } from './index.tsx';
import { openProductPlanDialog } from './open-dialog.ts';
import { keepMissedOpening } from './openings.ts';

const ROW = { unit: 'ml', quantity: 1, cost: null, shipping_fee: null, pricing_factor: '', stock: 800 };
const pending = (row: number) => ({ field: `SKU 第${row}行`, level: 'pending', message: '还没有售价' });
let template: object;

Object.assign(window, {
  listingApp: {
    // Every request but the template preview is answered with an empty object.
    invoke: async (type: string) => (type === 'sop.product_template_preview' ? template : {}),
  },
});

const root = createRoot(document.getElementById('root') as HTMLElement);
// Unmounting inside `act` lets React run the clean-up of its effects before the test process ends.
after(() => act(async () => root.unmount()));

const find = <E extends HTMLElement>(selector: string) => document.querySelector<E>(selector) as E;
const mainButton = () => find<HTMLButtonElement>('.intake-footer [data-ui-role=primary]');
const shown = () => find('.intake').textContent ?? '';

/** Resolves once the dialog says what has come of the template. */
async function upload(content: object, outcome: RegExp): Promise<void> {
  template = {
    token: 't',
    name: '',
    materials: [],
    warnings: [],
    source: { name: '保鲜盒.xlsx' },
    ...content,
  };
  const input = find<HTMLInputElement>('.intake-field input[type=file]');
  // Sellers drop all that lies in their folder.
  const files = ['正面.docx', '保鲜盒.xlsx'].map(name => new window.File(['x'], name));
  await act(async () => {
    // A script can't fill a file input with plain files, so the property is laid over the
    // element's own. It has to be configurable because the second upload defines it again.
    Object.defineProperty(input, 'files', { configurable: true, value: files });
    input.dispatchEvent(new window.Event('change', { bubbles: true }));
  });
  // Waiting inside `act` lets React apply the updates that come in between two looks at the text.
  while (!outcome.test(shown())) await act(() => pause(10));
}

test('the dialog opens also when it was wanted too early, and always says what is missing', async t => {
  t.after(keepMissedOpening());
  // Nothing is mounted yet, so this opening must be kept until the dialog subscribes.
  openProductPlanDialog({ content: '密封耐热' });
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <ProductPlanDialog navigate={async () => true} />
      </ConfigProvider>,
    ),
  );
  assert.equal(find<HTMLTextAreaElement>('.intake textarea').value, '密封耐热');
  assert.ok(mainButton().disabled);
  assert.match(shown(), /还差：填好的资料模板/);

  const error = { field: 'SKU 第4行', level: 'error', message: '售价“九块九”有误' };
  // One error is shown in full, while the two rows with the same pending message are drawn
  // together as "SKU 第5行等 2 处".
  await upload(
    { valid: false, skus: [], issues: [error, pending(5), pending(6)] },
    /有 1 处要改.*SKU 第4行：售价“九块九”有误.*SKU 第5行等 2 处：还没有售价/,
  );
  // The template's own name is empty, so the name is still missing along with a corrected
  // template.
  assert.match(shown(), /还差：改好的资料模板、商品名称/);
  await typeInto(find('.intake input[placeholder]'), '保鲜盒');
  assert.equal(find<HTMLTextAreaElement>('.intake textarea').value, '密封耐热');

  const sku = (row: number, price: number | null) => ({ ...ROW, row, specification: '640', price });
  await upload({ valid: true, skus: [sku(4, 9.9), sku(5, null)], issues: [] }, /9\.90/);
  // The seventh column holds the price: 9.9 is shown with two decimals, and null as still to be
  // added.
  const prices = [...document.querySelectorAll('.intake-table .ant-table-row td:nth-child(7)')];
  assert.deepEqual(
    prices.map(({ textContent }) => textContent),
    ['9.90', '待补'],
  );
  // A missing price alone doesn't keep the product from being created.
  assert.equal(mainButton().disabled, false);
  assert.match(shown(), /“正面\.docx”不是图片/);
});
