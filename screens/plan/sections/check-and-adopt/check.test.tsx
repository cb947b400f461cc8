/*
 * Runs the step buttons and the check section in a real DOM against a small imitation of the
 * backend. The function open builds that backend for one product, reads the product, draws the
 * page and returns the list in which later requests are collected. Clicks go through the rendered
 * labels and buttons, so the tests compare what the seller sees with what is sent. Saved forms and
 * policies are kept by the imitation, which lets a choice show up in the next answer. All tests
 * share one root and one window, so they must run one after another.
 */
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import type { DraftForm } from '../../../../contract/listings/drafts.ts';
import type { ExecutionPolicy } from '../../../../contract/products/plan.ts';
import { openSet } from '../../images/oneclick/open-sets.ts';
import { openProduct, useProduct } from '../../open-product/open-products.ts';
import { type Place, useEditor } from '../../plan-editor/editor.ts';
import { StepButtons } from '../../plan-editor/step-buttons.tsx';
import { CheckSection } from './index.tsx';

/**
 * The last publication names the store by its number, ST01, while the form holds record ids. That
 * is why the first test expects r1.
 */
const STORE = { record_id: 'r1', name: '暖屿', fields: { 店铺编号: 'ST01', 是否启用: '是' } };
const CHANNEL = {
  id: 'own',
  name: '我的渠道',
  protocol: 'ark_seedream_5_flash',
  model: 'm',
  has_key: true,
};
/**
 * The id also stands in the attachment's sku_ids, so the single photo is both the main photo and
 * that of this SKU.
 */
const SKU = { id: 's1', code: 'A', value1: '白色', value2: '', price: 9.9, stock: 5, image: '' };

interface Sent {
  form?: DraftForm;
  execution_policy?: ExecutionPolicy;
}

// Otherwise, a toast would continue after its test.
mock.method(message, 'success', () => {});
document.hasFocus = () => true;
const root = createRoot(document.getElementById('root') as HTMLElement);
// Unmounts the page after each test, so that its effects end before the next one draws into the
// same root.
afterEach(() => act(async () => root.render(null)));

/**
 * Draws nothing as long as there is no editor. Navigation is answered with true and leads nowhere,
 * so the page stays in place after an adoption.
 */
function Page({ id }: { id: string }) {
  const product = openProduct(id);
  const [place, go] = useState<Place>();
  useProduct(product);
  const editor = useEditor({ product, place, go, navigate: async () => true });
  return editor ? (
    <>
      <StepButtons editor={editor} isAlone />
      <CheckSection editor={editor} />
    </>
  ) : null;
}

/** Opens a product whose plan waits for the seller. Returns what is sent from then on. */
async function open(id: string, channels: object[], form: DraftForm = {}): Promise<[string, Sent][]> {
  // The caller gets this same array, so requests made after open has returned still appear in it.
  const sent: [string, Sent][] = [];
  const photo = { id: 'p1', sha256: 'a', name: '白色.png', dimensions: { width: 900, height: 900 } };
  const complete = { basic: '已完成', copy: '已完成', image: '未开始', can_create_task: true };
  let proposed: object = { title: '收纳箱', images: [{ id: 'i', kind: 'main', copy: '加厚', scene: '' }] };
  let stored = { title: '收纳箱', skus: [SKU], publish_date: '', store_ids: [] as string[], ...form };
  // A function, because each answer has to contain the form and the proposal as they are at that
  // moment.
  const view = () => ({
    id,
    external_request_id: 'product-entry-1',
    state: 'editing',
    revision: 1,
    form: stored,
    preparation: {
      revision: 1,
      name: '收纳箱',
      product_plan_completion: { ...complete, blocking_items: [] },
      attachments: [{ ...photo, role: 'product_primary', sku_ids: ['s1'] }],
      operation_plan: { revision: 1, state: '待审核方案', proposed },
    },
  });
  const published_in = ['ST01'];
  const answers: Record<string, () => unknown> = {
    'sop.image_profiles': () => channels,
    'sop.preparation_image_workbench': () => ({ ...view(), materials: [] }),
    'sop.preparation_oneclick_status': () => ({
      set: { set_id: 'one', copy_confirmed: true, slots: [{ state: 'completed', image_path: 'a.png' }] },
    }),
    'stores.list': () => [STORE],
    'builder.list': () => [{ publication: { published_in, published_at: '2026-12-30' } }],
  };
  const invoke = async (type: string, payload: Sent) => {
    // Requests that have an answer above are mere reads and are left out. The prefix has 16
    // characters, so “sop.preparation_save” is noted as “save”.
    if (type.startsWith('sop.preparation_') && !answers[type]) sent.push([type.slice(16), payload]);
    if (payload?.form) stored = { ...stored, ...(payload.form as typeof stored) };
    // The policy becomes part of the proposal, so the view returned for this very request already
    // carries the new choice.
    if (payload?.execution_policy) proposed = { ...proposed, execution_policy: payload.execution_policy };
    // Types without an answer of their own get the product. The copy keeps the page from sharing
    // objects with the data held here.
    return structuredClone(answers[type]?.() ?? view());
  };
  // Replaces the backend for the whole window: after a second open, requests for any product are
  // answered with the data of the latest one.
  Object.assign(window, { listingApp: { invoke } });
  // The product is read before the page is drawn, so the first render already has its data.
  await act(() => openProduct(id).read());
  await act(async () => root.render(<Page id={id} />));
  return sent;
}

async function click(text: string): Promise<void> {
  const all = [...document.querySelectorAll<HTMLElement>('label, button')];
  // Takes the first label or button in document order that contains the text, so the text must be
  // specific enough.
  const found = all.find(({ textContent }) => textContent.includes(text));
  assert.ok(found, text);
  await act(async () => found.click());
  // Gives the promises started by the click time to settle, inside act so that the renders they
  // cause are finished too.
  await act(() => new Promise<void>(done => setTimeout(done, 20)));
}

const chosen = () => document.querySelector('.ant-radio-wrapper-checked b')?.textContent;

test('a plan is adopted with its photos, for the stores of the last product, but never against the seller', async () => {
  const sent = await open('check-1', []);
  assert.equal(chosen(), '先用这 1 张照片');
  await click('采用方案，去上架');
  assert.deepEqual(
    sent.map(([type]) => type),
    ['save', 'listing_prepare'],
  );
  // The form was opened without stores, so r1 can only have come from the last publication. It is
  // saved first, before the listing is prepared.
  assert.deepEqual(sent[0]?.[1].form?.store_ids, ['r1']);
  const { ai_image_generation, uses_photos } = sent[1]?.[1].execution_policy ?? {};
  assert.deepEqual([ai_image_generation, uses_photos], [false, true]);

  // The seller has unticked all stores since the first attempt.
  const again = await open('check-2', [], { publish_date: '2027-01-05' });
  // Here the form already has a publish date, and that is the only difference from the first
  // opening. The empty list of stores is then kept, and no save precedes the hand-over.
  await click('采用方案，去上架');
  assert.deepEqual(
    again.map(([type]) => type),
    ['listing_prepare'],
  );
});

test('with an image channel, a plan stands on made images until the seller chooses the photos', async () => {
  const sent = await open('check-3', [CHANNEL]);
  assert.equal(chosen(), 'AI制作 1 张图片');
  await click('先用这 1 张照片');
  assert.deepEqual([sent[0]?.[0], sent[0]?.[1].execution_policy?.uses_photos], ['plan_policy_save', true]);
  // Holds because the imitation has merged the policy into the proposal; the radio follows the
  // stored product, not merely the click.
  assert.equal(chosen(), '先用这 1 张照片');
});

test('a paid main image that isn’t in the listing yet is named before the adoption', async () => {
  await open('check-4', []);
  // The one-click images are read separately from the product. The imitation reports one finished
  // slot, which becomes the one open point.
  await act(() => openSet(openProduct('check-4')).read());
  const { textContent } = document.body;
  // textContent joins neighbouring elements without a space, so the label of the button follows
  // directly on the sentence.
  assert.match(textContent ?? '', /1 处待处理.*1 张一键主图做好了，还没有放进商品去看图片/);
});
