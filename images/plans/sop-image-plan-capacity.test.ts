import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkDraft, checkPlan, LIMITS } from './sop-image-plan-capacity.ts';

const MiB = 1024 * 1024;

/** An image that takes this many bytes. */
function slot(bytes: number, kind = 'main') {
  const text = JSON.stringify({ id: 'a', kind, copy: '' });
  return { id: 'a', kind, copy: 'x'.repeat(bytes - text.length) };
}

test('plans pass up to each limit and are refused beyond it', () => {
  const { max_slots, max_slot_bytes, max_prompt_bytes, max_detail_plan_bytes } = LIMITS;
  const prompt = (text: string) => ({ images: [{ id: 'a', prompt_bundle: { prompt: text } }] });
  const details = (bytes: number) => ({ images: [], detail_plan: 'x'.repeat(bytes - 2) });
  const cases: [fits: object, refused: object, code: string, message: RegExp][] = [
    [
      { images: Array(max_slots).fill({}) },
      { images: Array(max_slots + 1).fill({}) },
      'image_plan_slot_limit',
      /^图片规划最多支持 125/,
    ],
    // A line break takes two bytes, a Chinese character three.
    [
      prompt('\n'.repeat((max_prompt_bytes - 2) / 2)),
      prompt('图'.repeat(max_prompt_bytes / 3 + 1)),
      'image_plan_prompt_limit',
      /^第1个图片Prompt模块为/,
    ],
    [
      { images: [{}, slot(max_slot_bytes, 'sku')] },
      { images: [{}, slot(max_slot_bytes + 1, 'sku')] },
      'image_plan_slot_size_limit',
      /^第2个SKU图模块为131073/,
    ],
    [
      details(max_detail_plan_bytes),
      details(max_detail_plan_bytes + 1),
      'image_plan_detail_limit',
      /^详情图规划模块为2097153字节/,
    ],
  ];
  for (const [fits, refused, code, message] of cases)
    for (const check of [checkDraft, checkPlan]) {
      check(fits);
      assert.throws(() => check(refused), { code, message });
    }
  for (const other of [null, undefined, 'text', [], { images: 'none', detail_plan: null }]) checkDraft(other);
});

test('what is too big as a whole names its largest parts', () => {
  const images = [{}, slot(MiB)];
  const record = { notes: 'x'.repeat(15 * MiB), facts: 'x'.repeat(4 * MiB), description: 'x', images };
  assert.throws(
    () => checkDraft(record),
    (error: { code: string; largest_modules: { key: string }[] }) => {
      assert.equal(error.code, 'image_plan_total_limit');
      assert.deepEqual(
        error.largest_modules.map(({ key }) => key),
        ['notes', 'facts', 'images'],
      );
      return true;
    },
  );
  assert.throws(() => checkPlan(record), { code: 'image_plan_slot_size_limit', slot_id: 'a' });
});
