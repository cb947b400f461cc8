/*
 * Drives the handler for shared SKU texts against a test link and checks the texts, counts and
 * commits that result. A shared_commit goes to the link, while any other payload that the handler
 * sends is collected in passedOn. Helpers read the link's revisions right before each request,
 * because the handler refuses a payload whose revisions differ from those of the job.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import { REVISION_CONFLICT } from '../../contract/recognized-messages.ts';
import type { ReplacedLinkState, SharedSkuResult } from '../../contract/rounds/sku-texts.ts';
import { create, initialColumn, type SharedSkuRound } from './multi-link-sku-shared.ts';
import { testLink } from './test-link.ts';

/**
 * Without sku_ids the rule covers the whole link, so 红 and 蓝 both get the prefix.
 */
const RULE = { dimension: 'value1', prefix: '精选', suffix: '', conditions: '' };

function opened(link: ReturnType<typeof testLink>, trusted?: SharedSkuRound['trusted']) {
  const passedOn: Payload[] = [];
  const handle = create({
    state: link.state,
    // For a payload that is passed on, the handler resolves to what push returns, the new length
    // of the list. The cases look at passedOn instead.
    send: async payload =>
      payload.operation === 'shared_commit'
        ? link.commit(payload._trusted_shared_result as SharedSkuResult)
        : passedOn.push(payload),
    trusted,
  });
  const shown = () => {
    const { revision, preparation_revision } = link.job();
    return { revision, preparation_revision };
  };
  /** As a page does it that has just read the link. */
  const act = async (operation: string, content: Payload = {}) =>
    (await handle({ ...shown(), operation, ...content })) as ReplacedLinkState;
  return {
    handle,
    act,
    passedOn,
    // Takes two requests, since applying needs the token from the preview's reply. The preview is
    // a commit too, so act reads the revisions again for the second request.
    async apply(request: Payload) {
      const { preview } = await act('sku_copy_preview', request);
      return act('sku_copy_apply', { token: preview?.token });
    },
    // Scope all searches both texts of a SKU, with no SKUs picked.
    replace: (search: string, replacement: string) =>
      act('sku_copy_replace', { search, replacement, scope: 'all', sku_ids: [] }),
  };
}

test('words stand around the texts of the link, and a replaced text is replaced once', async () => {
  const link = testLink([['红'], ['蓝']]);
  const { apply, replace } = opened(link);
  await apply({ rules: [RULE] });
  assert.deepEqual(link.texts(), ['精选红', '精选蓝']);

  const { hit_sku_count, replacement_count, fact_conflict_warnings } = await replace('红', '酒红');
  assert.deepEqual([hit_sku_count, replacement_count, fact_conflict_warnings], [1, 1, []]);
  assert.deepEqual(link.texts(), ['精选酒红', '精选蓝']);
  // New words take the place of the earlier ones but keep the replacement: the result is 热卖酒红,
  // neither 热卖精选酒红 nor 热卖红.
  await apply({ rules: [{ ...RULE, prefix: '热卖' }] });
  assert.deepEqual(link.texts(), ['热卖酒红', '热卖蓝']);

  // Without a hit the handler answers with the state it has read and the zero counts, and commits
  // nothing.
  const before = link.committed.length;
  assert.partialDeepStrictEqual(await replace('紫', '绿'), { hit_sku_count: 0, replacement_count: 0 });
  assert.equal(link.committed.length, before);
  // Restore wins over rules in the same payload, and it undoes the replacement as well as the
  // words.
  await apply({ restore: true, rules: [RULE] });
  assert.deepEqual(link.texts(), ['红', '蓝']);
});

test('what is refused never reaches the link', async () => {
  const link = testLink([['红']]);
  const { handle, act, passedOn } = opened(link);
  // A record inside the payload has no effect. The handler looks at trusted.import_record, and
  // this one was opened without it.
  const record = { _trusted_import_record: { status: 'user_confirmed' } };
  // The content is spread after the revisions that act has read, so a case can put an outdated
  // revision in their place. The draft_changed case shows that revisions are compared before
  // anything is passed on.
  const refused: [operation: string, content: Payload, message: string | RegExp][] = [
    ['sku_copy_preview', { rules: [RULE], revision: 0 }, REVISION_CONFLICT],
    ['draft_changed', { preparation_revision: 2 }, REVISION_CONFLICT],
    ['sku_copy_apply', { token: 'gone' }, /请重新预览/],
    ['sku_copy_replace', { search: '红', replacement: '绿', scope: 'x' }, /替换范围无效/],
    ['sku_claims_import', record, '确认记录必须由软件的文件窗口选择'],
    ['shared_commit', {}, '不支持的规格文案操作'],
  ];
  for (const [operation, content, message] of refused)
    await assert.rejects(act(operation, content), { message }, operation);
  assert.deepEqual([link.committed, passedOn], [[], []]);

  // A payload without an operation counts as get, which is answered before the revisions are
  // compared. Revision 0 does no harm here.
  assert.deepEqual(await handle({ revision: 0 }), await link.state());
  await act('draft_changed', { change: 1 });
  assert.partialDeepStrictEqual(passedOn, [{ operation: 'draft_changed', change: 1 }]);
  // This state has no job, so the handler refuses before it looks at the operation.
  const unread = create({ ...({} as SharedSkuRound), state: async () => ({}) as never });
  await assert.rejects(unread({}), /没有读到/);
});

test('a confirmation from the host’s dialog is kept with the link', async () => {
  // The record fits the link below: its scope is the spu_code of the matrix, and its source_sha256
  // is the sha256 of the attachment.
  const record = {
    status: 'user_confirmed',
    confirmation_source: '厂家',
    confirmed_by: '王',
    confirmed_at: '2026-01-02',
    scope: 'A-1',
    texts: ['精选'],
    conditions: '厂家说明',
    source: '说明书',
    source_sha256: 'abc',
  };
  const link = testLink([['红']], {
    matrix: { spu_code: 'A-1' } as never,
    attachments: [{ id: 'f', name: 'a.pdf', sha256: 'abc' }],
  });
  const { act } = opened(link, { import_record: record });
  // The request carries no record. The handler takes the one given to opened and commits the
  // changed preparation, where the next preview finds the confirmation.
  await act('sku_claims_import');
  const { preview } = await act('sku_copy_preview', { rules: [RULE] });
  assert.deepEqual(
    preview?.claims.map(({ text, confirmed }) => [text, confirmed]),
    [['精选', true]],
  );
});

test('a text counts as untouched only while it says what the product says', async () => {
  // Gives one answer for each dimension, value1 first.
  const untouched = (link: ReturnType<typeof testLink>) =>
    (['value1', 'value2'] as const).map(dimension => initialColumn(link.job(), dimension));
  const texts: [string, string][] = [
    ['红', '大号'],
    ['蓝', '大号'],
  ];
  const link = testLink(texts);
  const { apply, replace } = opened(link);
  assert.deepEqual(untouched(link), [true, true]);
  await apply({ rules: [RULE] });
  assert.deepEqual(untouched(link), [false, true]);
  await apply({ restore: true });
  assert.deepEqual(untouched(link), [true, true]);
  await replace('大号', '500ml');
  // The replaced 大号 makes value2 count as changed, while value1 still equals its original.
  assert.deepEqual(untouched(link), [true, false]);

  // A noted draft change is enough for false, even though the texts still equal the originals.
  // Without sku_copy there is nothing to compare with, so both answers are false.
  assert.deepEqual(untouched(testLink(texts, { draft_change: { value1: true } })), [false, true]);
  assert.deepEqual(untouched(testLink(texts, { sku_copy: undefined })), [false, false]);
});
