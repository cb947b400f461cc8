/*
 * Runs product photos through the filter and the listing's uses, expecting certificates in
 * neither.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { photosOf, photoUses } from './photos.ts';

test('a certificate never becomes an image of the listing, whichever word its record has for it', () => {
  const photo = (id: string, words: object) => ({
    id,
    name: id,
    sha256: id,
    dimensions: { width: 800, height: 800 },
    role: 'product_front',
    ...words,
  });
  // The last two keep the role `product_front`, so only their `kind` gives them away.
  const certificates = [{ role: 'qualification' }, { role: '资质图' }, { kind: '资质图' }, { kind: '资质' }];
  const attachments = [photo('mug', {}), ...certificates.map((words, index) => photo(`${index}`, words))];
  const product = { preparation: { attachments } };
  assert.deepEqual(
    photosOf(product).map(({ id }) => id),
    ['mug'],
  );
  // No photo names s1 or is the main one, so `skus` is empty here; `detail` falls back to `main`.
  const { main, detail, skus } = photoUses(product, [{ id: 's1' }]);
  assert.deepEqual(
    [...main, ...detail, ...skus.map(({ photo }) => photo)].filter(({ id }) => id !== 'mug'),
    [],
  );
});
