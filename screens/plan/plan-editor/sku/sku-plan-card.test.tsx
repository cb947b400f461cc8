/*
 * Runs the SKU part in a real DOM against a stubbed `window.listingApp`. One test goes through
 * reading the names, typing a sale text, an update that fails and one that succeeds. The stub's
 * answers and the list of requests are module variables that the test changes between steps, so
 * the order of its steps matters.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { typeInto } from '../../../kit/test-typing.ts';
import { createOpenProduct, type OpenProduct } from '../../open-product/index.ts';
import { useEditor } from '../editor.ts';
import { SkuPart } from './index.tsx';

const CATEGORY = { category1: '家居', category2: '收纳', category3: '箱' };
/**
 * Store and all three categories are set, so names can be read. No SKU has a second value, so a
 * single spec is needed, and 款式 serves as its name.
 */
const form = {
  ...CATEGORY,
  store_id: 's1',
  spec1: '款式',
  skus: [
    { id: 'a', value1: '白色', price: 9 },
    { id: 'b', value1: '蓝色', price: 9 },
  ],
};
/**
 * The proposed plan is empty and there are no category rules, so the names aren't current and the
 * rules have to be fetched.
 */
const stored = {
  id: 'p',
  state: 'editing',
  revision: 1,
  form,
  preparation: { revision: 1, operation_plan: { revision: 1, state: '待审核方案', proposed: {} } },
};

let sent: [type: string, payload: { rows?: unknown; spec_names?: unknown }][] = [];
/**
 * Functions, so that a step can swap the answer or throw; a throw inside the async `invoke`
 * reaches the caller as a rejection.
 */
let options: () => unknown = () => ({ complete: false, names: [] });
let rules: () => unknown = () => stored;
Object.assign(window, {
  listingApp: {
    async invoke(type: string, payload: never) {
      sent.push([type.replace('sop.preparation_', ''), payload]);
      if (type === 'builder.spec_options') return options();
      // A fresh copy for each answer, so changes made to one can't leak into the next.
      return structuredClone(type === 'sop.preparation_category_rules' ? rules() : stored);
    },
  },
});

const root = createRoot(document.getElementById('root') as HTMLElement);
// Rendering null unmounts the part but keeps the root usable for another test.
afterEach(() => act(async () => root.render(null)));

function Part({ product }: { product: OpenProduct }) {
  const editor = useEditor({ product, go() {}, navigate: async () => true });
  const plan = editor?.facts.plan;
  return plan && <SkuPart editor={editor} plan={plan} />;
}

const press = (label: string) =>
  act(async () => document.querySelector<HTMLElement>(`[data-action-label="${label}"]`)?.click());
const says = (text: string) => assert.match(document.body.textContent, new RegExp(text));

test('the plan is updated with what stands on screen, and with rules that still hold', async () => {
  const product = createOpenProduct('p', async () => true);
  await product.read();
  await act(async () => root.render(<Part product={product} />));
  // Mounting has already started the first read, and the stub answers it as incomplete.
  says('平台规格类型仍未读全；当前方案未改。');
  options = () => {
    throw new Error('network error');
  };
  await press('读取平台规格类型');
  says('没能读到平台规格类型：网络连接失败');
  options = () => ({ complete: true, names: ['款式', '尺寸'] });
  await press('读取平台规格类型');
  says('已读取平台规格类型，请明确选择规格类型。');

  // The seller clicks the button while the cursor is still in the field.
  const field = document.querySelector('input[data-sku-id=b]') as HTMLInputElement;
  await typeInto(field, '海盐蓝');
  // Emptied here so that the check below sees only what the update itself sends.
  sent = [];
  rules = () => {
    throw new Error('店铺未登录');
  };
  await press('更新SKU规格方案');
  says('店铺未登录');
  // The names are asked for again before the rules. As the rules fail, no refresh of the plan
  // follows.
  assert.deepEqual(
    sent.map(([type]) => type),
    ['builder.spec_options', 'category_rules'],
  );
  // A failed update must not cost the seller the typed text.
  assert.equal(field.value, '海盐蓝');

  rules = () => stored;
  await press('更新SKU规格方案');
  // The fallback makes the comparison fail with a readable difference if nothing was sent.
  const [type, { rows, spec_names }] = sent.at(-1) ?? ['', {}];
  assert.deepEqual([type, spec_names], ['plan_sku_refresh', ['款式']]);
  // SKU a was never typed in, so its value 白色 goes out as its text.
  assert.deepEqual(rows, [
    { sku_id: 'a', sale_content: '白色' },
    { sku_id: 'b', sale_content: '海盐蓝' },
  ]);
  assert.equal(product.hasUnsavedEdits(), false);
});
