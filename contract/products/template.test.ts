/*
 * Fixes how a SKU's size and pack are worded, and which photos a name from the template finds.
 * Both tests are tables of inputs with their expected results, so a new way of writing needs just
 * another row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { packText, sizeText } from '../skus/size-and-pack.ts';
import { photosNamed } from './template.ts';

test('a unit belongs to the number before it, and counts the goods otherwise', () => {
  // The quantity is 3 throughout. A unit is added to at most one of the two texts: 10 with 双
  // becomes "10 双" and "3装", while 39 stays bare and the pack says "3双装". A quantity_unit, where
  // given, is the one that the pack shows.
  const cases: [specification: string, unit: string, quantity_unit: string, size: string, pack: string][] = [
    ['640', 'ml', '', '640 ml', '3装'],
    ['640ML', 'ml', '双', '640ML', '3双装'],
    ['雾霾蓝 M', '件', '', '雾霾蓝 M', '3件装'],
    ['黑色0.5mm', '支', '盒', '黑色0.5mm', '3盒装'],
    ['30包', '包', '', '30包', '3包装'],
    ['XL', '码', '', 'XL 码', '3装'],
    ['加大 8', '个', '', '加大 8 个', '3装'],
    ['藏青 36-37', '双', '', '藏青 36-37', '3双装'],
    ['39', '双', '', '39', '3双装'],
    ['10', '双', '', '10 双', '3装'],
    ['1.8', '套', '', '1.8', '3套装'],
    ['透明 苹果15', '个', '', '透明 苹果15', '3个装'],
    ['iPhone 15', '个', '', 'iPhone 15', '3个装'],
  ];
  for (const [specification, unit, quantity_unit, size, pack] of cases) {
    const sku = { specification, unit, quantity_unit, quantity: 3, lid: '' };
    assert.deepEqual([sizeText(sku), packText(sku)], [size, pack]);
  }
});

test('a name finds its photo as sellers write it, and never a similar one beside the right one', () => {
  const photos = ['包 (1).JPG', '包 (2).jpg', '包.jpg', '包.png', '灰.jpg.jpg', '1.5米.jpg', 'IMG_77.jpg'];
  // An exact name, apart from case, ends the search, so "包.jpg" doesn't bring 包.png along.
  // Otherwise endings, spaces and full-width characters are ignored: "包（２）" and "包 (2).jpg" both
  // come down to "包(2)".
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
  for (const [name, found] of cases)
    assert.deepEqual(
      photosNamed(name, photos, photo => [photo]),
      found,
      name,
    );
});
