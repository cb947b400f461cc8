/*
 * Checks how a seller's free text is matched to SKUs, first for choosing which ones are made and
 * then for giving each its price. Both tests run tables of cases over SKUs that are built from
 * names alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ToldSku } from './facts-for-designers.ts';
import { wantedSkus } from './named-in-texts.ts';
import { priceAlone, pricesIn, pricesOf } from './price-of-each-sku.ts';

/**
 * Codes follow the position: the second name gets A2.
 */
const told = (names: string[]): ToldSku[] =>
  names.map((name, index) => ({ id: name, code: `A${index + 1}`, name, text: name, contents: '' }));

test('the seller says in many ways which SKUs are wanted', () => {
  const skus = told(['白色 / 大号', '白色 / 加大号', '蓝色 / 大号', '29 / 长款', '640ml', '1640ml']);
  const cases: [targets: string, codes: string | undefined][] = [
    ['A1、A3', 'A1 A3'],
    ['A2 至 A4', 'A2 A3 A4'],
    ['只做白色的', 'A1 A2'],
    ['加大号', 'A2'],
    ['640ml', 'A5'],
    ['除了蓝色都做', 'A1 A2 A4 A5 A6'],
    ['全部SKU', undefined],
    ['卖得好的', undefined],
    ['A12', undefined],
  ];
  // A null from wantedSkus becomes undefined through the optional chaining, so undefined in the
  // table means that no SKU was recognised.
  for (const [targets, codes] of cases)
    assert.equal(
      wantedSkus(skus, targets)
        ?.map(({ code }) => code)
        .join(' '),
      codes,
      targets,
    );
});

test('a price stands on the image of its own SKU, and on no other', () => {
  const cases: [skus: string[], text: string, prices: string[]][] = [
    [['白色', '蓝色'], '白色 19.9元\n蓝色：29元', ['19.9元', '29元']],
    [['白色', '蓝色'], '白色19.9元，蓝色29元', ['19.9元', '29元']],
    [['白色', '蓝色', '红色'], '白色 19.9元；其他 29元', ['19.9元', '29元', '29元']],
    [['大号', '加大号'], '大号：39元\n加大号：49元', ['39元', '49元']],
    // Neither a size nor a model is a price.
    [['28', '29'], '29元/条', ['29元/条', '29元/条']],
    [['15', '16'], '15：15.9元；16：16.9元', ['15.9元', '16.9元']],
    [['白色 / S', '白色 / M'], 'S ¥1,299\nM ¥1,399', ['¥1,299', '¥1,399']],
  ];
  for (const [names, text, expected] of cases) {
    const skus = told(names);
    const prices = pricesIn(text, skus);
    // Several prices for one SKU would be joined, as in "19.9元|29元", and none would give an empty
    // string, so both fail the comparison.
    const shown = skus.map(sku =>
      pricesOf(sku, prices)
        .map(price => priceAlone(price))
        .join('|'),
    );
    assert.deepEqual(shown, expected, text);
  }
});
