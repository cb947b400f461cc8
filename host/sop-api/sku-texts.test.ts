/*
 * Checks how words are put around the SKU texts of a draft and taken off again, through the same
 * route that a client uses. Every change is first previewed and then applied with the token of
 * that preview. The tests follow the texts through typing, replacing, a restart, lost answers and
 * slow ones, and compare what the draft holds in the end. The helper withDraft gives each of them
 * a service and a draft of its own.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Payload } from '../../contract/commands/index.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import type {
  BuilderSkuCopyAction,
  DraftWithCopy,
  SkuCopyCandidates,
  SkuCopyPreview,
} from '../../contract/skus/texts.ts';
import { type Between, openService } from './test-service.ts';

const FILE = 'runtime/sop-api/builder-sku-copy.json';
/**
 * Turns 红色 into 精选红色. The tests spread it and override the prefix or the suffix.
 */
const RULE = { dimension: 'value1', prefix: '精选', suffix: '', conditions: '' };

/** A draft that the seller has filled in, with these SKU texts. */
async function withDraft(t: TestContext, texts: string[], between?: Between) {
  const service = await openService(t, between);
  const { id } = await service.invoke('builder.create', {});

  // Sends just what it is given. Tests use it directly where a request must carry old revisions or
  // none.
  const send = <T = DraftWithCopy>(action: BuilderSkuCopyAction, payload: Payload = {}) =>
    service.route<T>('POST', 'builder-sku-copy', { builder_id: id, action, ...payload });
  /** Acts on the draft as it is now. */
  async function act<T = DraftWithCopy>(action: BuilderSkuCopyAction, payload: Payload = {}): Promise<T> {
    const { revision, preparation } = await send('get');
    // The payload comes last, so a test can replace a fresh revision with a wrong one.
    return send<T>(action, { revision, preparation_revision: preparation.revision, ...payload });
  }
  // Replaces all SKUs, as if the seller had typed them. The ids follow the position, so the first
  // text stays SKU s0 whatever it says, and a text beyond the earlier ones is a new SKU.
  async function type(...texts: string[]): Promise<void> {
    const { revision, form } = await service.invoke('builder.get', { id });
    const skus = texts.map((text, index) => {
      // The text 红色/S gives the first value 红色 and the second value S.
      const [value1 = '', value2 = ''] = text.split('/');
      return { ...emptySku(`s${index}`), value1, value2 };
    });
    await service.invoke('builder.save', { id, revision, form: { ...form, spec1: '颜色', skus } });
  }
  await type(...texts);
  return {
    ...service,
    send,
    act,
    type,
    preview: (request: Payload) => act<SkuCopyPreview>('sku_copy_preview', request),
    // The token ties the two steps together. Between them act reads the revisions again.
    async apply(request: Payload) {
      const { token } = await act<SkuCopyPreview>('sku_copy_preview', request);
      return act('sku_copy_apply', { token });
    },
    // Returns the first values only, so texts that differ just in the second look alike.
    async texts() {
      const { form } = await service.invoke('builder.get', { id });
      return form.skus?.map(({ value1 }) => value1);
    },
  };
}

test('words around the SKU texts of a draft are applied and removed, also after a restart', async t => {
  const { root, service, send, apply, texts, restart } = await withDraft(t, ['红色', '蓝色']);
  assert.equal((await send('get')).preparation.revision, 0);
  await apply({ rules: [RULE] });
  assert.deepEqual(await texts(), ['精选红色', '精选蓝色']);
  await service.close();
  await restart();
  assert.ok(existsSync(join(root, FILE)));
  // The service has been restarted, so the original texts must come from what was stored.
  await apply({ restore: true });
  assert.deepEqual(await texts(), ['红色', '蓝色']);
});

test('what the seller types and replaces is kept under the next prefix, and earlier words are not', async t => {
  const originals = ['红色', '500ml', '蓝白', '绿色', '黑色', '白色'];
  const { act, apply, preview, type, texts } = await withDraft(t, originals);
  await apply({ rules: [{ ...RULE, suffix: '款' }] });
  // A preview that nobody applies changes nothing.
  await preview({ restore: true });
  // One edit of each kind, in order: another text between the words, a text without them,
  // something put before them, something put after them, the suffix deleted, and nothing changed.
  await type('精选酒红色款', '550ml', '加绒精选蓝白款', '精选绿色款XL', '精选黑色', '精选白色款');
  const replaced = await act('sku_copy_replace', { scope: 'all', search: '白', replacement: '米白' });
  // The two hits are 蓝白 and 白色. The replacement acts inside the words, so 精选白色款 becomes 精选米白色款.
  assert.deepEqual([replaced.hit_sku_count, replaced.form.skus?.[5]?.value1], [2, '精选米白色款']);
  await preview({ rules: [] });
  await apply({ rules: [{ ...RULE, prefix: '热卖' }] });
  // The old words are gone wherever they stood: 加绒精选蓝白款 first became 加绒精选蓝米白款, and without 精选 and
  // 款 it is 加绒蓝米白.
  const kept = ['酒红色', '550ml', '加绒蓝米白', '绿色XL', '黑色', '米白色'];
  assert.deepEqual(
    await texts(),
    kept.map(text => `热卖${text}`),
  );
  // Restoring takes back the words and the replacement, but not what was typed: 加绒 stays, while 米白
  // is 白 again.
  await apply({ restore: true });
  assert.deepEqual(await texts(), ['酒红色', '550ml', '加绒蓝白', '绿色XL', '黑色', '白色']);

  await apply({ rules: [{ ...RULE, prefix: '新' }] });
  // The typed text happens to begin with the prefix in use. It has to stay whole, as 热卖新西兰红 and
  // not 热卖西兰红.
  await type('新西兰红');
  await apply({ rules: [{ ...RULE, prefix: '热卖' }] });
  assert.deepEqual(await texts(), ['热卖新西兰红']);
});

test('a SKU that is added later with the words of the others never has them twice', async t => {
  const { apply, type, texts } = await withDraft(t, ['红色/S', '红色/M']);
  await apply({ rules: [RULE] });
  // The last two SKUs are new and were typed with the prefix already on them. The next rule must
  // give 精选红色款, not 精选精选红色款.
  await type('精选红色/S', '精选红色/M', '精选红色/L', '精选绿色/M');
  await apply({ rules: [{ ...RULE, suffix: '款' }] });
  assert.deepEqual(await texts(), ['精选红色款', '精选红色款', '精选红色款', '精选绿色款']);
});

test('a change in between makes a preview worthless', async t => {
  const { act, preview, type, texts, send } = await withDraft(t, ['红色']);
  const { token, revision, preparation_revision } = await preview({ rules: [RULE] });
  await type('蓝色');
  const old = { token, revision, preparation_revision };
  // Here the revisions are old as well, and they are refused before the token matters. The next
  // request has fresh revisions, so only its token is out of date, and the message differs.
  await assert.rejects(send('sku_copy_apply', old), { message: '当前任务内容已变化，请刷新规格文案设置' });
  await assert.rejects(act('sku_copy_apply', { token }), { message: 'SKU文案预览已变化，请重新预览' });
  // Now the draft's revision is right and only that of the preparation is wrong.
  await assert.rejects(act('sku_copy_preview', { rules: [RULE], preparation_revision: 1 }), /已变化/);
  assert.deepEqual(await texts(), ['蓝色']);
});

test('when only the answer was lost, the words do not become a part of the originals', async t => {
  // What may happen between the lost answer and the next rule: nothing, another rule, a preview
  // that isn't applied, typing, or a replacement that finds nothing. The first field is the text
  // that must remain of 红色.
  const later: [
    red: string,
    change: (draft: Awaited<ReturnType<typeof withDraft>>) => Promise<unknown> | undefined,
  ][] = [
    ['红色', () => undefined],
    ['红色', ({ apply }) => apply({ rules: [{ ...RULE, prefix: '优选' }] })],
    ['红色', ({ preview }) => preview({ rules: [] })],
    ['酒红色', ({ type }) => type('精选酒红色', '精选蓝色')],
    ['红色', ({ act }) => act('sku_copy_replace', { scope: 'all', search: '没有', replacement: '' })],
  ];
  for (const [red, change] of later) {
    const draft = await withDraft(t, ['红色', '蓝色']);
    const { apply, texts, script } = draft;
    // The save is carried out, but the process exits before it answers. The draft then holds 精选红色
    // although the request has failed.
    script({ rules: [{ type: 'builder.save', do: 'exit_after' }] });
    await assert.rejects(apply({ rules: [RULE] }), /服务退出/);
    script({});
    await change(draft);
    // Had 精选红色 been taken for an original, this would give 热卖精选红色, and restoring would bring 精选
    // back.
    await apply({ rules: [{ ...RULE, prefix: '热卖' }] });
    assert.deepEqual(await texts(), [`热卖${red}`, '热卖蓝色']);
    await apply({ restore: true });
    assert.deepEqual(await texts(), [red, '蓝色']);
  }
});

test('a save that gets no answer soon lets the next change go on', async t => {
  const reached = Promise.withResolvers<void>();
  let lost = true;
  const { act, apply, texts } = await withDraft(t, ['红色'], invoke => async (type, payload) => {
    const answer = await invoke(type, payload as never);
    // Only the first save with the new prefix loses its answer. It has already reached the draft
    // by then, and later saves are answered as usual.
    if (type !== 'builder.save' || !JSON.stringify(payload).includes('精选') || !lost) return answer;
    lost = false;
    reached.resolve();
    return new Promise(() => {});
  });
  const { token } = await act<SkuCopyPreview>('sku_copy_preview', { rules: [RULE] });
  // The clock is replaced after the preview and before the apply, so the time limit of the apply
  // is set on the mocked timers.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // The rejection is awaited later but handled from the start, so it can't surface as an unhandled
  // one.
  const unanswered = assert.rejects(act('sku_copy_apply', { token }), /结果未知/);
  // Time may only move once the save is under way.
  await reached.promise;
  t.mock.timers.tick(2 * 60_000);
  // The next change needs real timers again.
  t.mock.timers.reset();
  await unanswered;
  await apply({ rules: [{ ...RULE, prefix: '热卖' }] });
  assert.deepEqual(await texts(), ['热卖红色']);
});

test('proposed words fit every text, and nobody waits while a model thinks about them', async t => {
  // The second text has 28 characters, and with 精选 it has 30. The remaining 2 expected below show
  // that the words in use don't count, since new ones would take their place.
  const { act, apply, send, script, type, sent } = await withDraft(t, ['红色', '红'.repeat(28)]);
  await apply({ rules: [RULE] });
  const request = { dimension: 'value1', candidate_count: 3, position: 'prefix' };
  const rule = { type: 'builder.sop_sku_copy', do: 'merge', times: 0 };
  // The second would add three characters where two remain, and the third has no usable suffix.
  // Only the first is expected to come back.
  const candidates = [
    { prefix: '精选', suffix: '' },
    { prefix: '优选', suffix: '款' },
    { prefix: '优选', suffix: null },
    { prefix: '不', suffix: '' },
  ];
  script({ rules: [{ ...rule, result: { candidates } }] });
  const proposed = await act<SkuCopyCandidates>('sku_copy_candidates', { request });
  assert.deepEqual(proposed.candidates, [candidates[0]]);
  assert.equal(proposed.length_budget.remaining, 2);

  script({ model_ms: 1000 });
  const answered = sent('builder.get');
  const slow = assert.rejects(act('sku_copy_candidates', { request }), /已变化/);
  // One reading of the draft belongs to act itself, so two more are awaited before the request
  // counts as under way.
  while (sent('builder.get') < answered + 2) await pause(5);
  // This has to be answered while the model is still busy. The typing after it changes the draft,
  // so the slow proposal no longer fits and is refused.
  await send('get');
  await type('蓝色', '红'.repeat(30));
  await slow;
  // A text of 30 characters leaves no room for any words.
  await assert.rejects(act('sku_copy_candidates', { request }), /长度上限/);
});

test('the limits of the marketplace are saved in the draft', async t => {
  const { act, apply, invoke } = await withDraft(t, ['红色']);
  // Limits can't be set before the draft names its store.
  await assert.rejects(act('sku_limits', { limits: {} }), /先选择本商品店铺/);
  const { id, revision, form } = await act('get');
  const place = { store_id: 'recstore01', category1: '家居日用', category2: '收纳整理' };
  await invoke('builder.save', { id, revision, form: { ...form, ...place } });
  const value1 = { max: 3, method: 'unicode', evidence: '店铺后台' };
  const limited = await act('sku_limits', { limits: { value1 } });
  assert.deepEqual([limited.form.sku_text_rules?.limits.value1.max, limited.preparation.revision], [3, 1]);
  // The limit is 3, and 精选红色 has four characters.
  await assert.rejects(apply({ rules: [RULE] }));
});

test('a damaged file is kept, and only drafts without a job need it', async t => {
  const { root, send, service } = await withDraft(t, ['红色']);
  mkdirSync(dirname(join(root, FILE)), { recursive: true });
  // The text breaks off in the middle. The error has to name the file, and the file must stay as
  // it is, so that its content isn't overwritten by an empty start.
  writeFileSync(join(root, FILE), '{"b1":');
  await assert.rejects(send('get'), /builder-sku-copy\.json/);
  assert.equal(readFileSync(join(root, FILE), 'utf8'), '{"b1":');
  // Listing the jobs works in spite of the damaged file.
  assert.deepEqual(await service.list(), []);
});

test('the draft of a job that is not being prepared has texts of its own', async t => {
  const { imported, route } = await openService(t);
  const { builder_id } = await imported('r1');
  // Without an action the request just reads the texts. The source in the answer tells that they
  // belong to the job.
  const { preparation } = await route<DraftWithCopy>('POST', 'builder-sku-copy', { builder_id });
  assert.equal(preparation.source, '本机上架任务');
});
