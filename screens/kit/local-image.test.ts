/*
 * Checks that a path turned into an address by the page comes back unchanged when `localImagePath`
 * reads it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { localImagePath } from '../../contract/images/image-address.ts';
import { localImageUrl } from './local-image.ts';

test('the host finds every path behind its address again, whatever the folder is called', () => {
  const paths = [
    '/home/li/商品素材/A 01/主图/1#2.png',
    'C:\\店铺 图片\\100%?\\%41.png',
    '\\\\nas\\共享\\a&b+c.jpg',
    'C:/runtime/task-builder/x.png',
  ];
  for (const path of paths) {
    // An unescaped `#` or `?` would end the path here, and its rest would land in `hash` or
    // `search`.
    const { pathname, search, hash } = new URL(localImageUrl(path), 'https://vendara.invalid');
    assert.equal(localImagePath(pathname), path);
    assert.equal(search + hash, '');
  }
});

test('an address that is no image address or is broken has no path', () => {
  assert.equal(localImagePath('/assets/a.png'), null);
  // The last escape is cut short, so it can't be decoded. The answer is null and not an exception.
  assert.equal(localImagePath('/local-image/%E0%A4%A'), null);
});
