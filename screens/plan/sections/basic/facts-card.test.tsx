/*
 * Mounts the facts card on a real open product whose backend is a fake listingApp with one record
 * in memory. The tests follow a new fact from the first typed text to the saved list, across
 * unmounting, attempts to leave and names that images asked for. The record is shared and not
 * reset, so the second test starts with the fact that the first one saved.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { ProductData } from '../../../../contract/products/preparation.ts';
import { writePageState } from '../../../kit/page-state.ts';
import { typeInto } from '../../../kit/test-typing.ts';
import { createOpenProduct, type OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { wantedFacts } from './facts.ts';
import { FactsCard } from './facts-card.tsx';

// The card calls this from a ResizeObserver while a new fact is open. Here it only has to exist.
Element.prototype.scrollIntoView = () => {};
let stored = { id: 'p', state: 'editing', revision: 1, form: {}, preparation: { revision: 1 } };
Object.assign(window, {
  listingApp: {
    // Only a save changes the record: its data is laid over the preparation, and both revisions
    // move to the same next number, such as 1 to 2. Other calls just return a copy.
    async invoke(type: string, { data }: { data?: ProductData }) {
      const { revision, preparation } = stored;
      if (type === 'sop.preparation_save')
        stored = {
          ...stored,
          revision: revision + 1,
          preparation: { ...preparation, ...data, revision: revision + 1 },
        };
      return structuredClone(stored);
    },
  },
});

const root = createRoot(document.getElementById('root') as HTMLElement);
afterEach(() => act(async () => root.render(null)));

function Page({ product }: { product: OpenProduct }) {
  const { job, editable } = useProduct(product);
  return job && <FactsCard product={product} job={job} editable={editable} />;
}

test('a new fact outlasts a change of section, and is saved as soon as it is complete', async () => {
  const product = createOpenProduct('p', async () => false);
  await product.read();
  const show = (page: React.ReactNode) => act(async () => root.render(page));
  const field = (name: string) => document.querySelector(`[aria-label=${name}]`) as HTMLInputElement;
  await show(<Page product={product} />);
  await act(async () => document.querySelector<HTMLElement>('[data-action-label=添加事实]')?.click());
  // A name without content is not a fact yet, so it is kept as unsaved input and leaving is
  // refused.
  await typeInto(field('事实名称'), '容量');
  // The window closes while the cursor is in the field.
  assert.equal(await act(() => product.mayLeave()), false);
  await show(null);
  await show(<Page product={product} />);
  // The card was mounted anew, so the name can only have come from the product's unsaved input.
  assert.equal(field('事实名称').value, '容量');
  await typeInto(field('事实内容'), '640毫升');
  // Leaving hands over the text still in the field. That completes the fact and saves it, so
  // nothing holds the seller back.
  assert.equal(await act(() => product.mayLeave()), true);
  const { facts = [] } = stored.preparation as ProductData;
  assert.deepEqual(
    facts.map(({ field, value, status }) => [field, value, status]),
    [['容量', '640毫升', 'confirmed']],
  );
  assert.equal(field('事实名称'), null);
});

test('facts that images ask for are begun with their names', async () => {
  const product = createOpenProduct('p', async () => false);
  await product.read();
  // Has to be written before the card is mounted, because the card reads the names only for its
  // initial state.
  writePageState(wantedFacts('p'), ['用途', '尺寸']);
  await act(async () => root.render(<Page product={product} />));
  const value = () => document.querySelector('[aria-label=事实内容]') as HTMLInputElement;
  // The name is already filled in from the first wanted one, so the cursor starts in the content.
  assert.equal(document.activeElement, value());
  await typeInto(value(), '盛汤');
  // Leaving the field completes 用途 and takes it off the wanted names, while 尺寸 stays as a button.
  await act(async () => value().blur());
  await act(async () => document.querySelector<HTMLElement>('[data-action-label=尺寸]')?.click());
  await typeInto(value(), '口径20厘米');
  await act(async () => value().blur());
  const { facts = [] } = product.state().job?.preparation ?? {};
  assert.deepEqual(
    facts.slice(-2).map(({ field, value }) => [field, value]),
    [
      ['用途', '盛汤'],
      ['尺寸', '口径20厘米'],
    ],
  );
  // Both names have been used, so the row of wanted facts is gone.
  assert.equal(document.querySelector('.basic-wanted'), null);
});
