/*
 * Runs photosNamed for each written name against one shared list of similar file names and
 * compares the exact result, including its order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { photosNamed } from './product-template.ts';

test('a name finds its photo as sellers write it, and never a similar one beside the right one', () => {
  const photos = ['包 (1).JPG', '包 (2).jpg', '包.jpg', '包.png', '灰.jpg.jpg', '1.5米.jpg', 'IMG_77.jpg'];
  // Without an extension, “包” finds both the JPG and the PNG; “包.jpg” finds one.
  const cases: [name: string, found: string[]][] = [
    ['包 (1).jpg', ['包 (1).JPG']],
    ['包（２）', ['包 (2).jpg']],
    ['包.jpg', ['包.jpg']],
    ['包', ['包.jpg', '包.png']],
    ['灰', ['灰.jpg.jpg']],
    ['灰.jpg', ['灰.jpg.jpg']],
    ['1.5米', ['1.5米.jpg']],
    ['1.2米', []],
    // Saved as a JPEG, because the program can't read the original
    ['IMG_77.HEIC', ['IMG_77.jpg']],
    ['IMG_7.HEIC', []],
  ];
  // Each photo here is its own only file name. The name as message shows which case failed.
  for (const [name, found] of cases)
    assert.deepEqual(
      photosNamed(name, photos, photo => [photo]),
      found,
      name,
    );
});
