/*
 * Runs `builder.sop_sku_copy` on a sidecar with a test draft. `orderFor` turns a short wish into a
 * whole order, with the length budget worked out from the same form as the SKU texts. One test
 * compares the suggested words, the other the refusals and the time that the scripted model takes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Draft } from '../../contract/listings/drafts.ts';
import { budget, type CountingMethod, confirm, values } from '../../contract/skus/sop-sku-limits.ts';
import type { SkuCopyOrder } from '../../contract/skus/texts.ts';
import { writeScript } from '../test-process.ts';
import { FORM, sku, withDraft } from './test-draft.ts';

interface Wish {
  value1?: string;
  /** What the product is made of. */
  material?: string;
  request?: Partial<SkuCopyOrder['request']>;
  /** The marketplace's own limit. */
  limit?: { max: number; method: CountingMethod };
}

function orderFor(
  { id, revision }: Draft,
  { value1 = '红', material, request, limit }: Wish = {},
): SkuCopyOrder {
  const form = { ...FORM, store_id: 'recstore01', skus: [sku('s1', { value1 })] };
  const limits = { value1: { ...limit, evidence: '后台提示' } };
  // A limit has to be confirmed into the form before `budget` runs, since the budget is measured
  // on that form.
  const measured = limit ? { ...form, sku_text_rules: confirm(form, { limits }) } : form;
  const sku_originals = values(form);
  const length_budget = budget(measured, sku_originals, 'value1');
  const fact = { id: 'f1', field: '材质', source: '', status: 'confirmed' as const };
  const facts = material ? [{ ...fact, value: material }] : [];
  const context = { name: '置物架', facts, direction: '', sku_originals, length_budget };
  return { id, revision, context, request: { dimension: 'value1', ...request } };
}

test('added words are different, stand where they were asked for, and fit into the text', async t => {
  const { sidecar, draft } = await withDraft(t);
  const added = async (wish: Wish) => {
    const { candidates } = await sidecar.invoke('builder.sop_sku_copy', orderFor(draft, wish));
    return candidates.map(({ prefix, suffix }) => `${prefix}|${suffix}`);
  };
  // The last three cases are about room. With 29 characters one is left, so no pair and no
  // two-character word fits, and "both" falls back to single prefixes. In UTF-8 "红" takes 3 of 8
  // bytes: "优选" needs 6 and is dropped, "新" needs 3 and stays. With 30 characters nothing fits.
  const cases: [Wish, string[]][] = [
    [{}, ['优选|', '精选|', '经典|']],
    [{ request: { position: 'prefix', candidate_count: 1 } }, ['优选|']],
    [{ material: '纯棉、不锈钢', request: { requirement: '突出加厚' } }, ['加厚|', '纯棉|', '优选|']],
    [{ request: { position: 'suffix' } }, ['|款', '|装', '|套']],
    [{ request: { position: 'both' } }, ['优选|款', '精选|款', '经典|款']],
    [{ request: { position: 'both' }, value1: '红'.repeat(29) }, ['新|', '优|', '精|']],
    [{ limit: { max: 8, method: 'utf8' } }, ['新|', '优|', '精|']],
    [{ value1: '红'.repeat(30) }, []],
  ];
  for (const [wish, expected] of cases) assert.deepEqual(await added(wish), expected);
  // Asks for more than there is: 8 prefixes and 3 suffixes give 24 pairs and 11 single words, so
  // this looks for repeats among all of them.
  const all = await added({ request: { position: 'both', candidate_count: 1000 } });
  assert.equal(new Set(all).size, all.length);
});

test('a model works on one request at a time, and only for the present draft', async t => {
  const { root, sidecar, draft } = await withDraft(t);
  const ask = (changes: Partial<Draft> = {}) =>
    sidecar.invoke('builder.sop_sku_copy', orderFor({ ...draft, ...changes }));
  await assert.rejects(ask({ id: 'gone' }), { message: '填写记录不存在' });
  await assert.rejects(ask({ revision: draft.revision - 1 }), {
    message: '资料版本冲突，请重新打开当前任务',
  });

  writeScript(root, { model_ms: 200 });
  const began = performance.now();
  // Not awaited yet, so that the next request meets a busy model.
  const first = ask();
  await assert.rejects(ask(), { message: 'AI正在处理其他请求' });
  await first;
  // One millisecond less than scripted, because a timer may end a fraction early by this clock.
  assert.ok(performance.now() - began >= 199);
  // Passes only if the first request has freed the model again.
  await ask();
});
