/*
 * Runs briefs through the check and compares what is kept, filled in or refused. The first test
 * covers fields that the kind doesn't ask for, the second the limits of those it does.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LEFT_OPEN } from '../../../contract/images/image-prompt-form.ts';
import { settings } from './checked-brief.ts';
import { brief } from './test-products.ts';

test('a brief keeps only what its kind asks for', () => {
  // The width of 0 passes because a detail brief doesn't need a main image size; it becomes the
  // usual 1024.
  const detail = brief('detail', { main_count: 5, sku_count: 3, width: 0, color: '红' });
  assert.deepEqual(
    [detail.main_count, detail.sku_count, detail.include_detail, detail.width, detail.color],
    [0, 0, true, 1024, ''],
  );
  const main = brief('main', { sku_color: '蓝', arrangement_mode: '不同', sku_width: -5, detail_height: 0 });
  assert.deepEqual(
    [main.sku_color, main.arrangement_mode, main.sku_width, main.detail_height],
    ['', LEFT_OPEN, 1024, 1000],
  );
  // A SKU size that isn't given follows the main one, even where no main image is asked for.
  assert.equal(brief('sku', { width: 800 }).sku_width, 800);
});

test('texts and choices are taken as far as they are valid', () => {
  assert.equal(brief('main', { special: '长'.repeat(100_000) }).special?.length, 100_000);
  assert.deepEqual(brief('main', { angles: ['正面', '正面'] }).angles, ['正面']);
  assert.deepEqual(brief('main', { angles: [] }).angles, []);
  // Each case changes one value of a main brief. A text that is no string shares the message for
  // one that is too long.
  const refused: [changes: object, message: RegExp][] = [
    [{ special: '长'.repeat(100_001) }, /太长/],
    [{ special: 5 }, /太长/],
    [{ width: 0 }, /主图宽度/],
    [{ main_count: 0 }, /主图张数/],
    [{ main_count: 1.5 }, /主图张数/],
    [{ format: 'GIF' }, /图片格式无效/],
    [{ common_color: '是' }, /勾选设置无效/],
    [{ show_price: '也许' }, /是否展示价格.*无效/],
    [{ angles: ['倒立'] }, /选择无效/],
    [{ angles: [LEFT_OPEN, LEFT_OPEN] }, /不能与具体选项同时选择/],
    [{ stagger: ['不需要', '前后错落'] }, /不能与具体选项同时选择/],
    [{ entry_mode: 'sku' }, /入口与制作设置不一致/],
    [{ form_version: 1 }, /入口与制作设置不一致/],
  ];
  for (const [changes, message] of refused) assert.throws(() => brief('main', changes), { message });
  assert.throws(() => brief('detail', { detail_height: 0 }), { message: /请填写有效的详情图尺寸/ });
  // The name of an inherited object method must not count as a mode.
  assert.throws(() => settings(null, 'toString'), { message: /不一致/ });
});
