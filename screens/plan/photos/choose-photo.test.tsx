/*
 * Plays through the dialog in a real DOM: a seller gives one photo to the white SKUs and another
 * to the black one. Clicks go through `choosePhoto` to a fake `invoke`, which keeps the SKUs of
 * each photo in `stated`, and the checks read that map and the count of `close` calls. The steps
 * build on each other, because the dialog remembers which SKUs are left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { StatedPhoto } from '../../../contract/images/source-images.ts';
import { openProduct } from '../open-product/open-products.ts';
import { ChoosePhoto } from './choose-photo.tsx';

/**
 * '白色 M' becomes the id as well as the values '白色' and 'M', so the expected lists below can be
 * read as names.
 */
const SKUS = ['白色 M', '白色 L', '黑色 M'].map(name => {
  const [value1 = '', value2 = ''] = name.split(' ');
  return { id: name, code: '', value1, value2, price: 9, stock: 1, image: '' };
});

test('a photo goes to the colour that it shows, and the others are asked for next', async () => {
  const photos = ['white', 'black'].map(id => {
    return { id, sha256: id, name: id, dimensions: { width: 900, height: 900 }, role: 'product_front' };
  });
  const stated = new Map<string, string[]>();
  const view = () => ({
    id: 'p',
    state: 'editing',
    revision: 1,
    form: { skus: SKUS },
    preparation: {
      revision: 1,
      attachments: photos.map(photo => ({ ...photo, sku_ids: stated.get(photo.id) ?? [] })),
    },
  });
  // The payload can be missing. Then nothing is stated, and the answer is just the current view.
  const invoke = async (_: string, { images = [] }: { images?: StatedPhoto[] } = {}) => {
    for (const { attachment_id, sku_ids = [] } of images) stated.set(attachment_id, sku_ids);
    return structuredClone(view());
  };
  Object.assign(window, { listingApp: { invoke } });
  const product = openProduct('p');
  await act(() => product.read());
  const root = createRoot(document.getElementById('root') as HTMLElement);
  let closed = 0;
  // `data_url` must not be empty, or the photo's button would be disabled.
  const materials = photos.map(({ id, name }) => ({ id, asset_id: id, name, data_url: 'data:,' }));
  const dialog = (
    <ChoosePhoto
      product={product}
      photos={materials as never}
      skus={SKUS.map(({ id }) => id)}
      close={() => closed++}
    />
  );
  await act(async () => root.render(dialog));
  // The short wait lets the request and the renders after it finish before the next step looks at
  // the page.
  const click = async (found: HTMLElement | null | undefined) => {
    assert.ok(found);
    await act(async () => found.click());
    await act(() => new Promise<void>(done => setTimeout(done, 20)));
  };
  const tick = (text: string) =>
    click([...document.querySelectorAll('label')].find(({ textContent }) => textContent === text));
  const choose = (place: number) =>
    click(document.querySelector<HTMLElement>(`[aria-label="选第${place}张照片"]`));

  // All three SKUs are marked at first, so this click takes the black one out.
  await tick('黑色');
  await choose(1);
  // The second half of a double click.
  await choose(1);
  // The second click changed nothing, as no SKU was marked any more. The dialog is still open for
  // '黑色 M'.
  assert.deepEqual([stated.get('white'), closed], [['白色 M', '白色 L'], 0]);
  // Marks all that are left, which is the black SKU alone. With it served, the dialog closes.
  await tick('全部');
  await choose(2);
  assert.deepEqual([stated.get('white'), stated.get('black'), closed], [['白色 M', '白色 L'], ['黑色 M'], 1]);
  await act(async () => root.unmount());
});
