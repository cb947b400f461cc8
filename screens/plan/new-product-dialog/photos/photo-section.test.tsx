/*
 * Drives the real section and its store through clicks, with a host that takes photos but fails
 * every other call. Three files go in, recognition fails, and the seller's own choices have to be
 * enough. The stub is put on the window before the first photo is added, because the hand-over
 * needs it.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { createIntakePhotos, PhotoSection } from './index.ts';

const root = createRoot(document.getElementById('root') as HTMLElement);
after(() => act(async () => root.unmount()));

/**
 * The three files have the same bytes. Counting gives each another sha256, else the intake would
 * keep one and refuse the rest as duplicates.
 */
let parts = 0;
const invoke = async (type: string) => {
  // This makes the recognition fail, and its message has to turn up in the status line.
  if (type !== 'sop.product_photo') throw new Error('模型没有设置');
  parts += 1;
  return { sha256: String(parts), dimensions: { width: 300, height: 800 }, preview: 'data:,', path: 'a.png' };
};
Object.assign(window, { listingApp: { invoke } });

const tiles = () => [...document.querySelectorAll<HTMLElement>('.photo-tile')];
const choose = async (tile: number, label: string) => {
  await act(async () => tiles()[tile]?.querySelector<HTMLElement>('.ant-btn')?.click());
  // The menu is looked for in the whole document, not in the tile, and closed menus that are still
  // there are passed over.
  const open = '.ant-dropdown:not(.ant-dropdown-hidden) [role=menuitem]';
  const item = [...document.querySelectorAll<HTMLElement>(open)].find(item => item.textContent === label);
  // A label that isn't found clicks nothing, so the mistake only shows in the assertion that
  // follows.
  await act(async () => item?.click());
};

test('the seller can do without the recognition: two clicks say what a photo is for', async () => {
  const subject = {
    request_id: 'q1',
    name: '瓶',
    materials: '',
    skus: [],
    templatePhotos: [],
    isArriving: false,
  };
  const photos = createIntakePhotos(() => subject);
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <PhotoSection photos={photos} bring={photos.add} skus={[]} templatePhotos={[]} disabled={false} />
      </ConfigProvider>,
    ),
  );
  // One byte per character: the eight bytes of the PNG signature, then some filler.
  const png = Uint8Array.from('\x89PNG\r\n\x1a\n 12345', character => character.charCodeAt(0));
  await act(() => photos.add(['a.png', 'b.png', 'c.png'].map(name => new window.File([png], name))));
  assert.match(document.querySelector('[role=status]')?.textContent ?? '', /没有识别成功.*模型没有设置/);
  const texts = () => tiles().map(({ textContent }) => textContent);
  assert.deepEqual(texts(), Array(3).fill('未识别请选用途'));

  await choose(1, '真实产品主照片');
  await choose(2, '资质证书、检测报告');
  // Both have the same small size, but only the main photo gets the remark; remarkOn leaves out
  // qualification photos.
  assert.deepEqual(texts(), ['未识别请选用途', '主照片尺寸偏小', '资质图']);
  await choose(0, '删除照片');
  assert.deepEqual(texts(), ['主照片尺寸偏小', '资质图']);
  // The first photo is gone, so the tile that took its place holds the focus.
  assert.equal(document.activeElement, tiles()[0]?.querySelector('.ant-btn'));
});
