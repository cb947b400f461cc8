/*
 * Drives the attributes section in a DOM against a fake listingApp that keeps one product record
 * in memory. Typing and clicks go through the mounted page, and the assertions look at the page
 * text, the open product and the fake record. The record, the refusal text, the questions asked
 * and the delay are module variables shared by the tests. open() resets the record and the
 * refusal, but not the questions or the delay.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { DraftAttribute, DraftForm } from '../../../../contract/listings/drafts.ts';
import type { JobView } from '../../../../contract/products/listing-jobs.ts';
import { typeInto } from '../../../kit/test-typing.ts';
import { createOpenProduct, type OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { Attributes } from './attributes.tsx';

/**
 * The fake backend's record. Answers are clones of it, so the page never holds this object itself.
 */
let stored: JobView & { form: DraftForm; revision: number };
/**
 * Empty lets saves succeed. A text without 超时 fails the save before anything is stored; one with
 * 超时 stores first and then fails, as if only the answer got lost.
 */
let refusal = '';
/**
 * Collects the content of each confirmation. It is never emptied, so the lengths asserted below
 * are running totals.
 */
const questions: unknown[] = [];
/** What the next answer waits for. */
let delay: Promise<void> | undefined;
/** Somebody changes the attributes that are stored. */
function store(attributes: DraftAttribute[]): void {
  stored = { ...stored, form: { attributes }, revision: stored.revision + 1 };
}

Object.assign(window, {
  listingApp: {
    async invoke(type: string, { attributes = [] }: { attributes?: DraftAttribute[] }) {
      // Nobody needs the marketplace's rules here.
      if (type === 'builder.category_attributes') throw new Error('offline');
      if (type === 'sop.preparation_attributes_save') {
        if (refusal && !refusal.includes('超时')) throw new Error(refusal);
        store(attributes);
        if (refusal) throw new Error(refusal);
        // Cloned before the wait, so a delayed answer shows the record as it was at the save, not
        // what was stored meanwhile.
        const answer = structuredClone(stored);
        await delay;
        return answer;
      }
      return structuredClone(stored);
    },
  },
});

const root = createRoot(document.getElementById('root') as HTMLElement);
afterEach(() => act(async () => root.render(null)));

function Page({ product }: { product: OpenProduct }) {
  const state = useProduct(product);
  return state.job && <Attributes product={product} state={state} job={state.job} />;
}
async function open(): Promise<OpenProduct> {
  refusal = '';
  stored = { id: 'p', state: 'editing', revision: 1, form: {}, preparation: { revision: 1 } } as never;
  // Needs the record from the line above, because store() spreads it. The revision goes from 1 to
  // 2.
  store([{ name: '材质', value: '玻璃' }]);
  // Answers every question with no, so leaving succeeds only where nobody has to be asked.
  const product = createOpenProduct('p', async ({ content }) => {
    questions.push(content);
    return false;
  });
  await product.read();
  await act(async () => root.render(<Page product={product} />));
  return product;
}
const material = () => document.querySelector('[aria-label="属性值-材质"]') as HTMLInputElement;
async function enter(text: string): Promise<void> {
  await typeInto(material(), text);
  // React listens to focusout for its blur handlers, and the event has to bubble to reach the
  // root. This hands over the typed text without moving the focus.
  await act(async () => material().dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
}
const press = (label: string) =>
  act(async () => document.querySelector<HTMLElement>(`[data-action-label="${label}"]`)?.click());
/**
 * The text is used as a regular expression, which is why callers can join two parts with .*
 */
const says = (text: string) => assert.match(document.body.textContent, new RegExp(text));

test('edited attributes outlast a change of section, and are saved together', async () => {
  const product = await open();
  await enter('陶瓷');
  says('未保存');
  // Unmounts the section, so the edit can only survive in the open product.
  await act(async () => root.render(null));
  await act(async () => root.render(<Page product={product} />));
  assert.equal(material().value, '陶瓷');

  refusal = '磁盘已满';
  await press('保存商品属性');
  says('保存失败.*磁盘已满');
  assert.equal(material().value, '陶瓷');
  refusal = '';
  await press('保存商品属性');
  says('已保存');
  assert.deepEqual(stored.form.attributes, [{ name: '材质', value: '陶瓷' }]);
  assert.equal(product.hasUnsavedEdits(), false);

  // Going from 陶瓷 to 塑料 and back ends at the value the draft began with, so the draft is dropped
  // and nothing counts as unsaved.
  await enter('塑料');
  await enter('陶瓷');
  assert.equal(product.hasUnsavedEdits(), false);

  // Only the answer is lost.
  refusal = '等待超时';
  await enter('竹');
  await press('保存商品属性');
  says('已保存');
  assert.equal(product.hasUnsavedEdits(), false);
});

test('edited attributes are saved when the seller leaves, who is asked only when that fails', async () => {
  const product = await open();
  await enter('陶瓷');
  refusal = '磁盘已满';
  const leave = () => act(() => product.mayLeave());
  // The array is evaluated from left to right, so the count is read after the attempt to leave has
  // finished.
  assert.deepEqual([await leave(), questions.length], [false, 1]);
  says('保存失败.*磁盘已满');
  refusal = '';
  assert.deepEqual([await leave(), questions.length], [true, 1]);
  assert.deepEqual(stored.form.attributes, [{ name: '材质', value: '陶瓷' }]);

  await enter('竹');
  // The draft began at 陶瓷 and holds 竹, but 塑料 is stored now. Leaving must ask instead of
  // overwriting it, so 塑料 is still there at the end.
  store([{ name: '材质', value: '塑料' }]);
  await act(() => product.read());
  assert.deepEqual([await leave(), questions.length], [false, 2]);
  assert.deepEqual(stored.form.attributes, [{ name: '材质', value: '塑料' }]);
});

test('a change can be taken back while it is being saved', async () => {
  const product = await open();
  const late = Promise.withResolvers<void>();
  delay = late.promise;
  await enter('陶瓷');
  await press('保存商品属性');
  // Somebody reads the product meanwhile, and it has the new value already.
  await act(() => product.read());
  // The record already equals the edit here, yet the draft must not be taken for stored while its
  // save is still running.
  says('保存中…');
  await enter('玻璃');
  await act(async () => late.resolve());
  // The late answer carries 陶瓷. It must not replace the newer 玻璃, which now counts as an unsaved
  // change although it was the value at the start.
  assert.equal(material().value, '玻璃');
  says('未保存');
  await press('保存商品属性');
  assert.deepEqual(stored.form.attributes, [{ name: '材质', value: '玻璃' }]);
});

test('when others have changed the attributes meanwhile, the seller decides', async () => {
  const product = await open();
  await enter('陶瓷');
  // Began at 玻璃, edited to 陶瓷, stored as 塑料: three different values make a conflict.
  store([{ name: '材质', value: '塑料' }]);
  await act(() => product.read());
  says('版本冲突');
  assert.equal(material().value, '陶瓷');
  await press('保留我的修改');
  await press('保存商品属性');
  assert.deepEqual(stored.form.attributes, [{ name: '材质', value: '陶瓷' }]);

  await enter('竹');
  store([{ name: '材质', value: '塑料' }]);
  await act(() => product.read());
  await press('重新读取');
  assert.equal(material().value, '塑料');
  says('已保存');
});
