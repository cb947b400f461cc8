/*
 * Checks how pasted spreadsheet text becomes SKUs and how these join the ones a draft has. Whole
 * tables go through skusFromText first, then a list of single faulty lines, each placed in the
 * same small table so that the error has to name its position. The last test covers the limit of
 * 100 and which lone row counts as empty.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { skusFromText, withAddedSkus } from './pasted-skus.ts';

test('a pasted table becomes SKUs with the same values', () => {
  // The quotes around 红色 stay, because that cell holds neither a tab nor a line break.
  const text = '\n"红色"\tL\t 19.90 \r\n\t均码\t5元\r\n蓝色\t\t￥1,299.00 \r\n';
  assert.deepEqual(
    skusFromText(text).map(({ value1, value2, price }) => [value1, value2, price]),
    [
      ['"红色"', 'L', 19.9],
      ['', '均码', 5],
      ['蓝色', '', 1299],
    ],
  );
});

test('a cell with line breaks or tabs stays one cell, as spreadsheets copy it', () => {
  // In the last row the second quote stands before 号, not before a tab or line end, so that cell
  // is not unwrapped.
  const text = '"米色\r\n""加绒"""\tL\t￥59.00\r\n"米色\tM"\t"薄\n款"\t49\r\n"大"号\t\t9.9';
  assert.deepEqual(
    skusFromText(text).map(({ value1, value2, price }) => [value1, value2, price]),
    [
      ['米色 "加绒"', 'L', 59],
      ['米色 M', '薄 款', 49],
      ['"大"号', '', 9.9],
    ],
  );
  // The suffix lands on the last price. Quoted line breaks are folded into spaces before the
  // split, so this is row 3, though the raw text has more lines.
  assert.throws(() => skusFromText(`${text}元/箱`), { message: /^第 3 行：金额/ });
});

const REFUSED: readonly [fault: string, line: string, message: RegExp][] = [
  ['two columns', '红色\t10', /^第 3 行：需要 3 列.*有 2 列。.*空列$/],
  ['four columns', '红色\tL\t10\t5', /^第 3 行：需要 3 列.*有 4 列$/],
  ['an empty line in between', '', /^第 3 行：是空行/],
  ['no price', '红色\tL\t', /^第 3 行：.*金额/],
  ['a price of 0', '红色\tL\t0', /^第 3 行：价格必须大于0$/],
  ['a power of ten', '红色\tL\t1e3', /^第 3 行：.*1e3/],
  ['a comma in the wrong place', '红色\tL\t1,29', /^第 3 行：.*1,29/],
  ['31 characters', `${'红'.repeat(31)}\tL\t10`, /^第 3 行：规格文字最多 30 个字/],
  ['an emoji', '红色\tL🎁\t10', /^第 3 行：规格文字不能包含表情符号$/],
];

for (const [fault, line, message] of REFUSED) {
  test(`${fault} is refused with the number of its line`, () => {
    // The leading empty line is skipped but still counted: first is 1 and the faulty line has
    // index 1 after it, so 1 + 1 + 1 = 3.
    assert.throws(() => skusFromText(`\n红色\tS\t10\n${line}\n蓝色\tS\t10`), { message });
  });
}

test('only an empty row is replaced, and more than 100 rows are refused', () => {
  const draft = (form: DraftForm) => ({ code: '草稿-SP-0001', form });
  const added = skusFromText(Array.from({ length: 100 }, (_, row) => `红色\t${row}\t10`).join('\n'));
  // The lone empty SKU gives way, so 0 + 100 fits. If it were kept, 101 would be refused.
  assert.equal(withAddedSkus(draft({ skus: [emptySku('new')] }), added).length, 100);
  assert.equal(withAddedSkus(draft({}), added).length, 100);
  // A check gives it a code.
  const checked = [{ ...emptySku('new'), code: 'SP-0001-1' }];
  assert.equal(withAddedSkus(draft({ skus: checked }), added).length, 100);
  // Each of these alone makes the row count as filled, so it is kept: 1 + 100 is refused, while 1
  // + 99 fits with the same object still in front.
  for (const said of [{ value1: '绿色' }, { code: 'A-1' }, { price: 9 }, { image: 'asset' }]) {
    const skus = [{ ...emptySku('new'), ...said }];
    assert.throws(() => withAddedSkus(draft({ skus }), added), { message: '最多 100 个SKU' });
    assert.equal(withAddedSkus(draft({ skus }), added.slice(1))[0], skus[0]);
  }
});
