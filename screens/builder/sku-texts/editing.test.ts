/*
 * Runs the editing state of the SKU texts against a fake page, with no interface drawn. The fake
 * page's action records each request and answers it from a table. A test plays the seller by
 * calling the editing methods and plays the page by handing a changed copy of it to `follow`. It
 * then reads `state()` or the recorded requests. Each test builds its own editor, so they share
 * just the constants below. The last test needs no editor and measures texts with `longestText`
 * directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import type { SkuCopyDraftChange, SkuCopyPreview, SkuCopyRule } from '../../../contract/skus/texts.ts';
import { createSkuCopyEditing, type Surroundings } from './editing.ts';
import type { RunSkuCopy } from './product.ts';
import { longestText, SAVED, TICKED } from './words.ts';

/**
 * A fixed answer, or a function of the request's content. A function can also throw, or return a
 * promise that the test settles later.
 */
type Answer = object | ((content: Record<string, unknown>) => unknown);

const FORM = {
  spec1: '颜色',
  spec2: '尺码',
  skus: [
    { ...emptySku('a'), value1: '红', value2: 'M' },
    { ...emptySku('b'), value1: '蓝', value2: 'L' },
  ],
};
const RULE: SkuCopyRule = { dimension: 'value1', prefix: '精选', suffix: '', conditions: '' };
const withRules = (...rules: SkuCopyRule[]): PreparationRecord => ({
  sku_copy: { rules, originals: {}, suggested: [], applied: [], at: '' },
});

/** An editor whose page gives these answers, by the end of the command's name. */
function editor(answers: Record<string, Answer> = {}, given: Partial<Surroundings> = {}) {
  const sent: [string, Record<string, unknown>][] = [];
  const action = async (type: string, content: Record<string, unknown>) => {
    // The greedy pattern cuts up to the last underscore, so 'sop.preparation_sku_copy_preview' is
    // recorded and looked up as 'preview'.
    const name = type.replace(/^.*_/, '');
    sent.push([name, content]);
    const answer = answers[name];
    // Since `action` is async, a function that throws here becomes a rejected request. A command
    // without an entry gets undefined, which the editing code takes as nothing to show.
    return answer instanceof Function ? answer(content) : answer;
  };
  // `given` replaces whole fields. A test that passes its own `job` must therefore repeat the id,
  // revision and form.
  const page: Surroundings = {
    job: { id: 'd1', revision: 1, form: FORM, preparation: {} },
    form: FORM,
    selected: [],
    defaultDimensions: ['value1'],
    defaultPosition: 'both',
    candidateCount: 3,
    explicitAdoption: false,
    action: action as RunSkuCopy,
    ...given,
  };
  const editing = createSkuCopyEditing(page);
  const scopes = () => editing.state().rules.map(({ sku_id }) => sku_id);
  return { editing, page, sent, scopes };
}

// The first text was saved for SKU b alone, so its scope is SAVED and survives both changes of the
// selection. The second has no saved words and moves from all SKUs to the ticked ones and back.
// The preview sends just the first rule, because the second text isn't enabled.
test('words for all SKUs follow the ticked ones, and those for chosen SKUs stay', async () => {
  const preparation = withRules({ ...RULE, sku_ids: ['b'] });
  const { editing, page, sent, scopes } = editor(
    {},
    { job: { id: 'd1', revision: 1, form: FORM, preparation } },
  );
  assert.deepEqual(scopes(), [SAVED, '']);
  editing.follow({ ...page, selected: ['a'] });
  assert.deepEqual(scopes(), [SAVED, TICKED]);
  await editing.previewRules();
  assert.deepEqual(sent, [['preview', { rules: [{ ...RULE, sku_ids: ['b'] }] }]]);
  editing.follow({ ...page, selected: [] });
  assert.deepEqual(scopes(), [SAVED, '']);
});

test('typed words stay when something else has changed the texts, and applied ones take their place', () => {
  const { editing, page } = editor();
  const prefix = () => editing.state().rules[0]?.prefix;
  const after = (preparation: PreparationRecord) =>
    editing.follow({ ...page, job: { ...page.job, preparation } });
  editing.editRule(
    'value1',
    { kind: 'candidate_edit', dimension: 'value1', prefix: '热卖' },
    { prefix: '热卖' },
  );
  // The preparation is a new one, but it still holds no rule for the first text. `follow` compares
  // the rule of each text and not the whole record, so '热卖' stays until a rule really arrives.
  after(withRules());
  assert.equal(prefix(), '热卖');
  after(withRules(RULE));
  assert.equal(prefix(), '精选');
});

test('words for one text leave alone what was entered and proposed for the other', async () => {
  const candidates = [{ prefix: '热卖', suffix: '' }];
  const { editing, page, sent } = editor(
    { candidates: { candidates }, preview: { token: 't' } },
    { defaultDimensions: ['value1', 'value2'] },
  );
  const words = { prefix: '加大' };
  editing.editRule('value2', { kind: 'candidate_edit', dimension: 'value2', ...words }, words);
  await editing.generate();
  // Words for the first text arrive from outside, for SKU a. They enable that text and must not
  // touch '加大', typed for the second.
  const job = { ...page.job, preparation: withRules({ ...RULE, sku_ids: ['a'] }) };
  editing.follow({ ...page, job });
  const { enabled, rules } = editing.state();
  assert.deepEqual([enabled, rules[1]?.prefix], [['value1', 'value2'], '加大']);

  // The only SKU whose first text has words is removed.
  editing.follow({ ...page, job, form: { ...FORM, skus: FORM.skus.slice(1) } });
  // The fake gives one proposal per text, and the first text was asked first, so place 1 belongs
  // to the second. The saved rule of the first text covers SKU a, which is gone, so it is left out
  // of the request. '热卖' replaces the typed '加大'.
  await editing.previewProposal(1);
  const [, content] = sent.at(-1) ?? [];
  assert.deepEqual(content?.rules, [{ ...RULE, dimension: 'value2', prefix: '热卖' }]);
});

test('what was proposed for one text is kept when the other fails, and used beside the words that the SKUs have', async () => {
  const job = {
    id: 'd1',
    revision: 1,
    form: FORM,
    preparation: withRules({ ...RULE, dimension: 'value2', prefix: '加大' }, RULE),
  };
  // With the position 'prefix', suffixes are dropped. The first proposal keeps '热卖' without '款',
  // and the second has nothing left and is discarded.
  const proposed = [
    { prefix: '热卖', suffix: '款', conditions: '销量前十' },
    { prefix: '', suffix: '装' },
  ];
  const { editing, sent } = editor(
    {
      // The texts are asked for one after the other. The first has already stored its proposals
      // when this failure ends the run.
      candidates({ request }) {
        if ((request as { dimension: string }).dimension === 'value2') throw new Error('AI正在处理其他请求');
        return { candidates: proposed };
      },
    },
    { job, defaultPosition: 'prefix' },
  );
  await editing.generate();
  const { candidates, outcome } = editing.state();
  assert.deepEqual(
    candidates.map(({ prefix, suffix }) => [prefix, suffix]),
    [['热卖', '']],
  );
  assert.deepEqual([outcome?.kind, outcome?.text], ['error', 'AI正在处理其他请求']);

  await editing.previewProposal(0);
  const [, content] = sent.at(-1) ?? [];
  // The other text comes first, with the words it has in the product. The adopted proposal follows
  // with its own conditions, which replace those of the rule.
  assert.deepEqual(content?.rules, [
    { ...RULE, dimension: 'value2', prefix: '加大' },
    { ...RULE, prefix: '热卖', conditions: '销量前十' },
  ]);
});

test('proposals for texts that have changed meanwhile stay, and the seller is told', async () => {
  const answer = Promise.withResolvers<unknown>();
  const { editing, page } = editor({ candidates: () => answer.promise });
  const done = editing.generate();
  // `generate` has built its request before it first waits, so that request still names both SKUs.
  // When the answer comes, the request is built again, now without SKU a, and the difference marks
  // the proposals as expired. They are stored before this comparison, which is why one remains.
  editing.follow({ ...page, form: { ...FORM, skus: FORM.skus.slice(1) } });
  answer.resolve({ candidates: [{ prefix: '热卖', suffix: '' }] });
  await done;
  assert.equal(editing.state().candidates.length, 1);
  assert.match(editing.state().outcome?.text ?? '', /已过期/);
});

test('a seller who waits no longer can go on, and gets the proposals all the same', async () => {
  const answer = Promise.withResolvers<unknown>();
  const { editing } = editor({ candidates: () => answer.promise, preview: { token: 't', claims: [] } });
  const done = editing.generate();
  // One request runs at a time, so this call returns without sending anything while the model is
  // being asked.
  await editing.previewOriginals();
  assert.equal(editing.state().preview, null);
  editing.leaveGeneration();
  await editing.previewOriginals();
  answer.resolve({ candidates: [{ prefix: '热卖', suffix: '' }] });
  await done;
  assert.equal(editing.state().candidates.length, 1);
  // The late answer finds that its own request is no longer the running one. It adds its proposals
  // but leaves `preview` alone; clearing it would take away what the seller opened meanwhile.
  assert.equal(editing.state().preview?.token, 't');
});

test('the seller confirms the words that nobody has confirmed yet', async () => {
  const claims = ['k1', 'k2', 'k3'].map((key, index) => ({ key, confirmed: index === 1 }));
  const preview = { token: 't1', claims } as Partial<SkuCopyPreview>;
  const { editing, sent } = editor({ preview, apply: {} });
  await editing.previewRules();
  await editing.apply();
  // Just k2 was confirmed before. Applying therefore confirms k1 and k3, and the preview closes
  // when the request ends.
  assert.deepEqual(sent.at(-1), ['apply', { token: 't1', confirmed_claims: ['k1', 'k3'] }]);
  assert.equal(editing.state().preview, null);
});

test('a page that keeps what is entered gets every change, and gives it back', async () => {
  const changes: SkuCopyDraftChange[] = [];
  const replaced = { hit_sku_count: 2, replacement_count: 3, fact_conflict_warnings: [] };
  const draftMode = {
    onDraftChange: (change: SkuCopyDraftChange) => void changes.push(change),
    explicitAdoption: true,
  };
  const first = editor({ replace: replaced, candidates: { candidates: [RULE] } }, draftMode);
  first.editing.edit({ kind: 'search_text' }, { searchText: '红' });
  await first.editing.replace();
  assert.match(first.editing.state().outcome?.text ?? '', /^预览已修改 2 个SKU，共 3 处。/);
  await first.editing.generate();
  // The replacement is sent as a request but is not reported as a change of what was entered.
  // Generating reports twice, at its start and when proposals arrive.
  assert.deepEqual(
    changes.map(({ kind }) => kind),
    ['search_text', 'generate', 'generated'],
  );

  const sku_copy_editor_state = changes.at(-1)?.editor_state;
  assert.ok(sku_copy_editor_state);
  const preparation = { ...withRules({ ...RULE, prefix: '旧' }), sku_copy_editor_state };
  // A second editor opens from the kept state. That state wins over the applied rule, so the
  // prefix is empty as the seller left it and not '旧'.
  const again = editor({}, { ...draftMode, job: { id: 'd1', revision: 2, form: FORM, preparation } });
  const { searchText, rules, candidates } = again.editing.state();
  assert.deepEqual([searchText, rules[0]?.prefix, candidates[0]?.prefix], ['红', '', '精选']);

  // New proposals have come from elsewhere.
  const job = {
    ...again.page.job,
    preparation: {
      ...preparation,
      candidate_receipts: { value1: { status: 'ready', request_id: 'r2' } },
      sku_copy_candidates: { value1: [{ prefix: '新品', suffix: '' }] },
    },
  };
  // Proposals are taken over because the receipts differ from those of the page before. Without a
  // new receipt, the ones in the editor would stay.
  again.editing.follow({ ...again.page, job });
  assert.equal(again.editing.state().candidates[0]?.prefix, '新品');
});

test('the longest text is measured with the stricter of both limits', () => {
  const rule = { ...RULE, sku_id: '' };
  const originals = { b: { id: 'b', value1: '蓝色', value2: 'L' } };
  const product = { form: FORM, originals, selected: [] };
  // SKU b counts with its original '蓝色' and not its present '蓝': two characters of prefix and two
  // of text make 4.
  assert.deepEqual(longestText(rule, product), { used: 4, max: 30, allowed: true });
  const limit = { max: 9, method: 'weighted' as const, evidence: '店铺后台', source: '' };
  const scope = ['', '', '', '', '颜色', '尺码'];
  const rules = {
    version: 1 as const,
    platform: '',
    applied_values: [],
    confirmed_at: '',
    source: '',
    limits: { value1: limit, value2: null },
  };
  const limited = (scope: string[]) => ({
    ...product,
    form: { ...FORM, sku_text_rules: { ...rules, scope } },
  });
  // Weighted, the same four characters count 8 of 9, which is tighter than 4 of 30, so this limit
  // is the one reported.
  assert.deepEqual(longestText(rule, limited(scope)), {
    used: 8,
    max: 9,
    evidence: '店铺后台',
    allowed: true,
  });
  // Limits recorded for a different scope are ignored, and the general 30 applies again.
  assert.equal(longestText(rule, limited(['another store']))?.max, 30);
});
