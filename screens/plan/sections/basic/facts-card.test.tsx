import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { ProductData } from '../../../../contract/preparation.ts';
import { typeInto } from '../../../kit/test-typing.ts';
import { createOpenProduct, type OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { FactsCard } from './facts-card.tsx';

let stored = { id: 'p', state: 'editing', revision: 1, form: {}, preparation: { revision: 1 } };
Object.assign(window, {
  listingApp: {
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
  await typeInto(field('事实名称'), '容量');
  // The window closes while the cursor is in the field.
  assert.equal(await act(() => product.mayLeave()), false);
  await show(null);
  await show(<Page product={product} />);
  assert.equal(field('事实名称').value, '容量');
  await typeInto(field('事实内容'), '640毫升');
  assert.equal(await act(() => product.mayLeave()), true);
  const { facts = [] } = stored.preparation as ProductData;
  assert.deepEqual(
    facts.map(({ field, value, status }) => [field, value, status]),
    [['容量', '640毫升', 'confirmed']],
  );
  assert.equal(field('事实名称'), null);
});
