/*
 * Follows an offer from `prepare` through `revise` to the rows of the template. `prepare` makes
 * one row per SKU, `revise` applies a patch and works out prices, packs and errors anew, and
 * `expandedRows` and `templateRows` read the result. Each test builds its own preview, mostly by
 * `ready`, and hands the result of one revision to the next where the order of the seller's steps
 * matters. Nothing here touches the disk or a service.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { OfferExtract } from '../contract/sourcing/offers.ts';
import type { PreviewPatch, SourcingPreview } from '../contract/sourcing/preview.ts';
import { prepare } from './new-offer.ts';
import { revise } from './offer-edits.ts';
import { expandedRows, templateRows } from './packs.ts';
import { sampleOffer, sampleSku } from './test-offers.ts';

/**
 * With this multiplier a price is (cost + shipping) × 2, so 2.5 + 3 gives 11.
 */
const SETTINGS = { multiplier: 2, image_mode: 'product' } as const;
/**
 * The uneven spaces around the signs are deliberate: the path has to come out with uniform arrows.
 */
const READY: PreviewPatch = { category_path: '家居日用 > 收纳整理>收纳箱' };

test('an offer becomes rows with exact prices, also in packs', () => {
  const single = ready();
  assert.deepEqual(shown(single), [
    '透明-小号:1 透明/小号 2.5+3 = 11',
    '奶油白-小号:1 奶油白/小号 12+3 = 30',
  ]);
  assert.equal(single.category_path, '家居日用 → 收纳整理 → 收纳箱');
  assert.deepEqual([single.errors, single.can_generate], [[], true]);

  // The cost grows with the pack but shipping is charged once: three pieces at 2.5 cost 7.5, and
  // (7.5 + 3) × 2 = 21. A SKU with two levels gets the pack size appended to its second.
  const packs = revise(single, { bundle: true });
  assert.deepEqual(shown(packs), [
    '透明-小号:1 透明/小号 1件装 2.5+3 = 11',
    '透明-小号:3 透明/小号 3件装 7.5+3 = 21',
    '透明-小号:5 透明/小号 5件装 12.5+3 = 31',
    '奶油白-小号:1 奶油白/小号 1件装 12+3 = 30',
    '奶油白-小号:3 奶油白/小号 3件装 36+3 = 78',
    '奶油白-小号:5 奶油白/小号 5件装 60+3 = 126',
  ]);
  assert.deepEqual(
    templateRows(packs).map(({ price, quantity, note }) => [price, quantity, note]),
    packs.expanded_skus.map(({ price, quantity }) => [price, quantity, '组合装，件数见规格']),
  );

  // In floating point 0.05 × 3 is slightly more than 0.15, so this fails if costs are multiplied
  // naively. With one level only, the pack size becomes the second.
  const button = ready({ skus: [sampleSku(['纽扣'], { price: 0.05 })] });
  assert.deepEqual(shown(revise(button, { bundle: true, bundle_quantities: [3] })), [
    '纽扣:3 纽扣/3件装 0.15+3 = 6.3',
  ]);
});

test('rows have texts that tell the SKUs apart, and what their prices are for', () => {
  const kept = '去掉【】后会有重复的规格，已保留原规格';
  // On the left are the texts of the page, with levels parted by “>”; on the right first value,
  // second value and note. A bracket always reaches the note, but it also stays in the value where
  // it tells what is sold, such as a count or a volume, where removal would make two SKUs alike,
  // or where nothing would be left. Levels after the second are joined to it.
  const cases: [skus: string[], rows: string[]][] = [
    [[''], ['默认/ ']],
    [['红 【现货】> L  码>加厚'], ['红/L 码 加厚 【现货】']],
    [
      ['红【新】', '红'],
      [`红【新】/ 【新】；${kept}`, '红/ '],
    ],
    [
      ['红【5个装】', '白【仅灯罩】', '蓝【2000ml】', '黑【2026新款】', '灰【48小时发货】'],
      [
        ...['红【5个装】/ 【5个装】', '白【仅灯罩】/ 【仅灯罩】', '蓝【2000ml】/ 【2000ml】'],
        ...['黑/ 【2026新款】', '灰/ 【48小时发货】'],
      ],
    ],
    [
      ['黑【加绒】', '白【高品质】', '【白茶】买二送一'],
      ['黑【加绒】/ 【加绒】', '白/ 【高品质】', '【白茶】买二送一/ 【白茶】'],
    ],
    [
      ['【红】>L', '白>L'],
      ['【红】/L 【红】', '白/L '],
    ],
  ];
  for (const [values, rows] of cases) {
    const skus = values.map(value => sampleSku(value.split('>')));
    assert.deepEqual(
      prepare(sampleOffer({ skus }), SETTINGS).skus.map(row => `${row.value1}/${row.value2} ${row.note}`),
      rows,
    );
  }
});

test('SKUs by which traders pay a difference are no goods', () => {
  const prepared = (values: string[]) =>
    prepare(sampleOffer({ skus: values.map(value => sampleSku([value], { price: 2 })) }), SETTINGS);
  // The last two look like payments without being any: “补水仪” has 补 before another word, and
  // “固定金属脚含运费” contains 定金 by accident and 运费 only at its end. When all SKUs look like payments,
  // none is taken out, as the single deposit below shows.
  const chair = prepared(['原木色', '运费补差价【不单卖】', '补水仪', '固定金属脚含运费']);
  assert.deepEqual(
    chair.skus.map(({ active }) => active),
    [true, false, true, true],
  );
  assert.deepEqual(chair.omitted, ['SKU“运费补差价【不单卖】”不像商品，默认移出']);
  // The seller has opened it on purpose.
  assert.equal(prepared(['定金']).active_sku_count, 1);
});

test('long texts of a page hold up nothing', () => {
  // One text opens brackets that never close, the other has a very long number inside a bracket. A
  // pattern that backtracks over either would need time that grows with the square of the length,
  // far beyond the limit below.
  const texts = ['【'.repeat(1e5), `【${'1'.repeat(1e5)}】`];
  const began = performance.now();
  prepare(sampleOffer({ skus: texts.map(text => sampleSku([text])) }), SETTINGS);
  assert.ok(performance.now() - began < 2000);
});

test('SKUs whose ids are missing or repeated have rows of their own', () => {
  // The empty id falls back to its position, “2”, which is taken, so it becomes “2-2”; the
  // repeated “2” at the third position becomes “2-3”. `__proto__` would get lost if rows were kept
  // by id in a plain object.
  const ids = ['2', '', '2', '__proto__'];
  const skus = ids.map((id, index) => sampleSku([`款式${index}`], { id, price: 1 }));
  const rows = prepare(sampleOffer({ skus }), SETTINGS).expanded_skus;
  assert.deepEqual(
    rows.map(({ row_key, base_index }) => [row_key, base_index]),
    [
      ['2:1', 0],
      ['2-2:1', 1],
      ['2-3:1', 2],
      ['__proto__:1', 3],
    ],
  );
});

test('the seller reads all that keeps an offer from becoming a plan', () => {
  // Each of these characters takes two UTF-16 units. Cutting two units off leaves 30 characters,
  // which is allowed although `length` is 60, so the limit has to count characters.
  const long = '𠮷'.repeat(31);
  const unpriced = sampleSku(['红']);
  const white = sampleSku(['白'], { price: 2 });
  // Each case holds the expected errors, what differs in the offer, and the patch. All errors are
  // reported together, in this order, and an empty list has to mean that a plan can be generated.
  const cases: [errors: string[], Partial<OfferExtract>, PreviewPatch][] = [
    [['请确认图片用途', '请选择三级类目'], {}, { image_mode: null, category_path: '家居 > 收纳' }],
    [['请选择三级类目'], {}, { category_path: '家居 → 收纳 → ' }],
    [['组合装件数有误，请填写不重复的整数，例如 1,3,5'], {}, { bundle: true, bundle_quantities: [1, 3, 0] }],
    [['组合装件数有误，请填写不重复的整数，例如 1,3,5'], {}, { bundle: true, bundle_quantities: [3, 3] }],
    [['没有读到标题，请打开货源重新采集'], { title: null }, {}],
    [['未读到 SKU'], { skus: [] }, {}],
    [[], { skus: [sampleSku([], { price: 2 })] }, {}],
    [['SKU没有读全，请跳过这款，重新采集或换一款'], { sku_matrix_complete: false }, {}],
    [['红：请补齐成本、运费和加价系数'], { skus: [unpriced, white] }, {}],
    [
      ['红：请补齐成本、运费和加价系数', '白：请补齐成本、运费和加价系数'],
      { skus: [unpriced, white], shipping_fee: null },
      {},
    ],
    [
      ['白：售价须为 0.01 至 9999999.99 元，请检查成本和加价系数'],
      { skus: [white] },
      { skus: [{ cost: 99999999 }] },
    ],
    [['白：库存必须是非负整数'], { skus: [white] }, { skus: [{ stock: 1.5 }] }],
    [['白：请填写规格一'], { skus: [white] }, { skus: [{ value1: ' ' }] }],
    [[], { skus: [white] }, { skus: [{ value1: long.slice(2) }] }],
    [['每级规格不得超过30个Unicode字符'], { skus: [white] }, { skus: [{ value1: long }] }],
    [['规格一和规格二组合重复，不能生成'], { skus: [white, white] }, {}],
  ];
  for (const [errors, offer, patch] of cases) {
    const preview = revise(ready(offer), patch);
    assert.deepEqual(preview.errors, errors);
    assert.equal(preview.can_generate, errors.length === 0);
  }
  // The template refuses rows with errors itself, so a caller that ignores `can_generate` still
  // gets none.
  assert.throws(() => templateRows(ready({ skus: [white, unpriced] })), /红：请补齐成本/);
});

test('too many rows: the seller reads which ones to take out', () => {
  const sizes = (colour: string, count: number) =>
    Array.from({ length: count }, (_, index) => sampleSku(['箱', colour, `${index}`], { price: 2 }));
  // That makes 145 rows, 45 too many. Only “白” has enough to solve this alone; “箱” is in every
  // SKU, and taking it out would leave nothing.
  const preview = ready({
    skus: [...sizes('红', 40), ...sizes('40', 30), ...sizes('38', 30), ...sizes('白', 45)],
  });
  assert.deepEqual(preview.errors, ['当前保留 145 个 SKU，需移出 45 个后才能生成方案']);
  assert.deepEqual(preview.reduction_suggestions, [
    { value: '白', count: 45, reason: '移出“白”可减少 45 个 SKU' },
  ]);
  assert.throws(() => templateRows(preview), { message: '组合装展开后最多100条 SKU' });
  // Packs double the rows to 290, and no colour alone removes the 190 too many. The largest are
  // then suggested, three at most here, although “40” has as many rows as “38”.
  const more = revise(preview, { bundle: true, bundle_quantities: [1, 2] });
  assert.deepEqual(
    more.reduction_suggestions.map(({ value }) => value),
    ['白', '红', '38'],
  );
});

test('a typed price stays until the seller lets it go', () => {
  // 15 differs from the computed 11 and counts as typed, while 30 is what the second row costs
  // anyway and stays a computed price.
  const typed = revise(ready(), { skus: [{ price: '15' }, { price: 30 }] });
  assert.deepEqual(
    typed.skus.map(({ price, manual_price }) => [price, manual_price]),
    [
      ['15', true],
      [30, false],
    ],
  );
  // The typed price holds for the single piece; the pack of three is still computed as 21.
  const packs = revise(typed, { bundle: true, skus: typed.skus });
  assert.deepEqual(
    packs.expanded_skus.slice(0, 2).map(({ price }) => price),
    ['15', 21],
  );
  assert.throws(() => revise(packs, { skus: [{ cost: 4 }, {}] }), {
    message: '手填售价需明确授权后才能重算',
  });
  // With the seller's consent the new cost counts everywhere: (4 + 3) × 2 = 14, and (12 + 3) × 2 =
  // 30 for three pieces.
  const released = revise(packs, { skus: [{ cost: 4, replace_manual_price: true }, {}] });
  assert.deepEqual(
    released.expanded_skus.slice(0, 2).map(({ price }) => price),
    [14, 30],
  );
});

test('a page that sends the whole preview back changes nothing', () => {
  const preview = revise(ready(), { bundle: true });
  // The round trip through JSON stands for the page, which returns computed fields too; they must
  // not be taken for the seller's changes.
  assert.deepEqual(revise(preview, JSON.parse(JSON.stringify(preview))), preview);
  assert.equal(preview.image_mode_inherited, true);
  // Choosing the mode that was inherited is a decision as well, so “product” also ends the
  // inheritance.
  for (const image_mode of ['product', 'reference'] as const)
    assert.equal(revise(preview, { image_mode }).image_mode_inherited, false);
  assert.throws(() => revise(preview, { image_mode: '' as 'product' }), { message: '请选择有效的图片用途' });
  // The offer has two rows, and a patch with one can't be matched to them.
  assert.throws(() => revise(preview, { skus: [{}] }), /重新打开/);
});

function ready(offer: Partial<OfferExtract> = {}): SourcingPreview {
  // `prepare` leaves the category empty, which is an error of its own, so it is filled in here to
  // keep it out of the other expectations.
  return revise(prepare(sampleOffer(offer), SETTINGS), READY);
}

/**
 * One line per row with the sum behind its price; `Number` makes a cost read the same whether it
 * is a text or a number.
 */
function shown(preview: SourcingPreview): string[] {
  return expandedRows(preview).map(
    ({ row_key, value1, value2, cost, shipping_fee, price }) =>
      `${row_key} ${value1}/${value2} ${Number(cost)}+${shipping_fee} = ${price}`,
  );
}
