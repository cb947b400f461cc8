/*
 * Mounts PlannedSuite with a made-up product and goes through it as one seller would, with keys
 * and clicks. Each invoke answers with the same VIEW, so what differs between the steps is the
 * edited draft of the product and the chosen id in Page. The steps build on each other: each
 * expects the order and the open image that the ones before have left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { openProduct, useProduct } from '../../open-product/open-products.ts';
import { editedDraft } from '../edit-planned-images.ts';
import { PlannedSuite } from './index.tsx';

const image = (id: string, kind: string) => {
  return { id, kind, role_label: id, copy: `${id}文字`, reference_ids: [], sku_ids: ['s1'] };
};
/**
 * The last characters of these ids read 一二一二色, which is what order() returns before the first
 * move.
 */
const IMAGES = [
  ...['主图一', '主图二'].map(id => image(id, 'main')),
  ...['详情一', '详情二'].map(id => image(id, 'detail')),
  image('红色', 'sku'),
];
const NONE = { asset_ids: [], primary_asset_id: null };
const SKU = { id: 's1', value1: '红色', value2: '' };
const VIEW = {
  id: 'p',
  revision: 1,
  state: 'editing',
  form: { skus: [SKU] },
  assets: [],
  preparation: {
    revision: 1,
    operation_plan: {
      revision: 1,
      image_draft: {
        images: IMAGES,
        deleted_images: [],
        sku_display: { rows: [SKU] },
        content_sources: {},
        material_selection: { primary_asset_id: 'a', sku_bindings: { s1: 'a' }, asset_roles: {} },
        style_primary_edits: {},
        reference_mode: 'none',
        style_references: { hero: NONE, detail: NONE, sku: NONE },
      },
    },
  },
};

Element.prototype.scrollIntoView = () => {};
// Each call gets its own copy, so a change to one answer can't show up in the next.
Object.assign(window, { listingApp: { invoke: async () => structuredClone(VIEW) } });
const product = openProduct('p');

function Page() {
  const { job } = useProduct(product);
  const [chosen, choose] = useState<string>();
  return (
    job && (
      <PlannedSuite product={product} job={job} chosen={chosen} choose={choose} navigate={async () => true} />
    )
  );
}

const find = (selector: string) => document.querySelector<HTMLElement>(selector);
const click = (selector: string) => act(async () => find(selector)?.click());
const title = () => find('.ant-drawer-title')?.textContent;
const order = () =>
  editedDraft(product.state())
    ?.images.map(({ id }) => id.at(-1))
    .join('');
/**
 * The event bubbles from the given element, so a handler further up sees where the key was pressed
 * and can tell the title from a text field.
 */
const press = (key: string, field: string) =>
  act(async () => {
    find(field)?.dispatchEvent(new window.KeyboardEvent('keydown', { key, bubbles: true }) as never);
  });

test('a seller goes through the images with the keyboard, and moves and removes some', async () => {
  // Page renders nothing until the product has a job, so the reading comes before the first
  // render.
  await product.read();
  const root = createRoot(document.getElementById('root') as HTMLElement);
  // Without animations, the assertions needn't wait for the drawer to finish moving.
  const theme = { token: { motion: false } };
  await act(async () => root.render(<ConfigProvider theme={theme}>{<Page />}</ConfigProvider>));
  await click('.image-frame[aria-label$="主图二"]');
  await press('ArrowRight', '.ant-drawer-title');
  assert.match(title() ?? '', /^3\. 详情一/);
  await press('ArrowLeft', '.planned-image textarea');
  assert.match(title() ?? '', /^3\. 详情一/, 'the arrow keys belong to who types');

  // The drawer is still at 详情一, the third image. Moving it down swaps it with 详情二.
  await click('[data-action-label=下移]');
  assert.equal(order(), '一二二一色');
  // This removes 详情一, now the fourth. The drawer goes on with 详情二, the third and the only detail
  // image left.
  await click('[data-action-label=删除]');
  assert.equal(order(), '一二二色');
  assert.match(title() ?? '', /^3\. 详情二/);
  assert.ok(find('[data-action-label=删除]:disabled'), 'a listing needs a detail image');
  await press('ArrowRight', '.ant-drawer-title');
  assert.ok(find('[data-action-label=删除]:disabled'), 'each SKU needs its image');

  // A restored image goes to the end of its kind: 详情一 comes back after 详情二, not at its first
  // place.
  await click('[data-action-label^=恢复]');
  assert.equal(order(), '一二二一色');
  await act(async () => root.unmount());
});
