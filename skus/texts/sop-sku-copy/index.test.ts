/*
 * Runs the SKU text engine against a draft in memory. `product` builds a job, a draft and a caller
 * whose `invoke` stores the form, and the tests then go through preview, apply and replace as a
 * client would. A preview leaves its token in the job's preparation, and an apply with that token
 * saves into `state.draft`. Between these steps the tests edit the draft, the preparation or the
 * `save.before` hook, to play typed texts, lost answers and refused saves.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../../contract/commands/index.ts';
import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { applyPrefixSuffixRows, type CopiedDraft, create, factConflictWarnings } from './index.ts';

type Texts = [id: string, value1: string, value2?: string][];

/**
 * The empty `conditions` matter for the claims: they let an imported claim supply its own.
 */
const RULE = { dimension: 'value1', prefix: '精选', suffix: '', conditions: '' };

/** A product with these SKU texts, and an engine that saves into its draft as the sidecar does. */
function product(
  texts: Texts,
  preparation: PreparationRecord = {},
  replaces: 'words' | 'originals' = 'words',
) {
  const skus = texts.map(([id, value1, value2 = '']): DraftSku => ({ ...emptySku(id), value1, value2 }));
  const job = { builder_id: 'b1', preparation: { revision: 1, name: '保温杯(大号)', ...preparation } };
  const state = { draft: { revision: 1, form: { spec1: '颜色', skus } as DraftForm } as CopiedDraft };
  // Tests assign another `before` to this object, and `invoke` looks it up at each save, so the
  // behaviour can change in the middle of a test.
  const save = {
    /** Changes what is saved, or fails. */
    before: (form: DraftForm): DraftForm => form,
  };
  const engine = create({
    async invoke(_, { revision, form }) {
      // The hook runs before the assignment, so a hook that throws leaves the old draft, unless it
      // has set `state.draft` itself. The clone keeps later edits of the draft away from the form
      // that the engine passed.
      state.draft = { revision: revision + 1, form: structuredClone(save.before(form)) };
      return state.draft;
    },
    hash: writtenDigest,
    changed({ preparation }) {
      // Raises the revision as the engine's caller has to. A test can therefore tell from the
      // revision whether the engine reported a change.
      preparation.revision = (preparation.revision ?? 0) + 1;
    },
    replaces,
  });
  const preview = (request: Payload) => engine.preview(job, state.draft, request);
  return {
    job,
    save,
    state,
    preview,
    engine,
    // Reads `state.draft` at the time of the call, so an apply sees edits that were made after the
    // preview.
    apply: (token: string) => engine.apply(job, state.draft, { token }),
    replace: (search: string, replacement: string, scope: Payload = { scope: 'all' }) =>
      engine.replace(job, state.draft, { ...scope, search, replacement }),
    texts: () => state.draft.form.skus?.map(({ value1 }) => value1),
  };
}

const valuesOf = ({ rows }: { rows: { value1: string }[] }) => rows.map(({ value1 }) => value1);

test('words are added to the originals, never to words that were added before, and a restore removes them', async () => {
  // These ids are also names on `Object.prototype`. A plain lookup by id could find an inherited
  // member instead of a SKU's original.
  const skus: Texts = [
    ['constructor', '红色'],
    ['__proto__', '蓝色'],
  ];
  const sku_copy = { rules: [], originals: {}, suggested: [], applied: [], at: '' };
  const { preview, apply, texts, job } = product(skus, { sku_copy });
  for (const prefix of ['精选', '热卖']) {
    const { token, rows } = preview({ rules: [{ ...RULE, prefix }] });
    // The second round has to give "热卖红色", not "热卖精选红色", although the draft says "精选红色" by then.
    assert.deepEqual(valuesOf({ rows }), [`${prefix}红色`, `${prefix}蓝色`]);
    await apply(token);
    assert.deepEqual(texts(), [`${prefix}红色`, `${prefix}蓝色`]);
  }
  // "精选" was accepted by the first apply. Its claim stays confirmed even though "热卖" has taken its
  // place in the draft since.
  assert.deepEqual(
    preview({ rules: [RULE] }).claims.map(({ text, confirmed }) => [text, confirmed]),
    [['精选', true]],
  );
  await apply(preview({ restore: true }).token);
  assert.deepEqual(texts(), ['红色', '蓝色']);
  assert.deepEqual(job.preparation.sku_copy?.rules, []);
});

test('a SKU that was removed while the words changed comes back with its original', async () => {
  const { preview, apply, state } = product([
    ['a', '红色'],
    ['b', '蓝色'],
  ]);
  await apply(preview({ rules: [RULE] }).token);
  const [removed, ...others] = state.draft.form.skus as [DraftSku];
  state.draft.form.skus = others;
  await apply(preview({ rules: [{ ...RULE, prefix: '热卖' }] }).token);
  // The SKU returns with "精选红色", while the rules say "热卖" by now. Removing the current prefix
  // wouldn't help, so "红色" has to come from what was kept for this id. It is pushed to the end,
  // hence the order of the result.
  state.draft.form.skus?.push(removed);
  assert.deepEqual(valuesOf(preview({ restore: true })), ['蓝色', '红色']);
});

test('a preview can be applied once, and only while nothing has changed', async () => {
  // Each change alone has to make the token useless. The name and the facts are changed without
  // raising the revision, so comparing revisions isn't enough. The last one makes another preview,
  // which takes the place of the first.
  const changes: ((made: ReturnType<typeof product>) => unknown)[] = [
    ({ state }) => Object.assign(state.draft, { revision: 2 }),
    ({ job }) => Object.assign(job.preparation, { revision: 2 }),
    ({ job }) => Object.assign(job.preparation, { name: '杯子' }),
    ({ job }) => Object.assign(job.preparation, { facts: [{ id: 'f1', field: '材质', value: '玻璃' }] }),
    ({ preview }) => preview({ rules: [] }),
  ];
  for (const change of changes) {
    const made = product([['a', '红色']]);
    const { token } = made.preview({ rules: [RULE] });
    change(made);
    await assert.rejects(made.apply(token), { message: 'SKU文案预览已变化，请重新预览' });
    assert.deepEqual(made.texts(), ['红色']);
  }
  const { preview, apply } = product([['a', '红色']]);
  const { token } = preview({ rules: [RULE] });
  await apply(token);
  await assert.rejects(apply(token), /预览已变化/);

  const typed = product([['a', '红色']]);
  typed.preview({ rules: [RULE] });
  // With `persist: false` the stored preview stays as it was, so it still has the one rule and not
  // the empty list.
  typed.preview({ rules: [], persist: false });
  assert.equal(typed.job.preparation.sku_copy_preview?.rules.length, 1);
  // No words have been applied yet, only previewed, so the typed text counts as the original.
  Object.assign(typed.state.draft.form.skus?.[0] ?? {}, { value1: '蓝色' });
  assert.deepEqual(valuesOf(typed.preview({ rules: [RULE] })), ['精选蓝色']);
});

test('texts that no store takes are shown, but not applied', async () => {
  // The first prefix makes 29 + 2 = 31 characters with "红色", though it is well below the 80 that a
  // rule allows. The second has a zero-width space, which isn't a control character (`Cc`), so the
  // rule itself is readable and only the check of the finished text stops it.
  for (const prefix of ['精'.repeat(29), '精\u200B']) {
    const { preview, apply, texts } = product([['a', '红色']]);
    const { token, length_check } = preview({ rules: [{ ...RULE, prefix }] });
    assert.equal(length_check.can_apply, false);
    await assert.rejects(apply(token));
    assert.deepEqual(texts(), ['红色']);
  }
});

test('unusable rules change nothing', () => {
  const { preview, job } = product([
    ['a', '红色'],
    ['b', '蓝色'],
  ]);
  const { token } = preview({ rules: [RULE] });
  // In order: no list, two rules for one text, an unknown dimension, a line break, 81 characters
  // where 80 are allowed, words for an empty text, no SKUs chosen, one unknown id beside a known
  // one, and a single unknown id.
  const unusable: unknown[] = [
    'rule',
    [RULE, RULE],
    [{ ...RULE, dimension: 'code' }],
    [{ ...RULE, prefix: '精\n选' }],
    [{ ...RULE, prefix: '精'.repeat(81) }],
    [{ ...RULE, dimension: 'value2' }],
    [{ ...RULE, sku_ids: [] }],
    [{ ...RULE, sku_ids: ['a', 'constructor'] }],
    [{ ...RULE, sku_id: 'c' }],
  ];
  for (const rules of unusable) assert.throws(() => preview({ rules }), JSON.stringify(rules));
  // A refused request must leave the earlier preview usable, so its token is still the stored one.
  assert.equal(job.preparation.sku_copy_preview?.token, token);
});

test('when only the answer to an apply was lost, the same words are not added twice', async () => {
  const { preview, apply, save, state, texts } = product([['a', '红色']]);
  const { token } = preview({ rules: [RULE] });
  // Stores the form and then fails: the draft has the new texts, but the engine sees only an
  // error.
  save.before = form => {
    state.draft = { revision: 2, form };
    throw new Error('服务退出');
  };
  await assert.rejects(apply(token), { message: '服务退出' });
  assert.deepEqual(texts(), ['精选红色']);

  save.before = form => form;
  await assert.rejects(apply(token), /预览已变化/);
  // A preview without rules comes in between, and must not lose what is known about the unanswered
  // save. Otherwise "精选红色" would pass for an original and the next line would give "热卖精选红色".
  preview({ rules: [] });
  assert.deepEqual(valuesOf(preview({ rules: [{ ...RULE, prefix: '热卖' }] })), ['热卖红色']);
  await apply(preview({ restore: true }).token);
  assert.deepEqual(texts(), ['红色']);
});

test('a save that was refused changes no originals, and one that comes late does', async () => {
  // Each pair has the text found in the draft after a save without an answer, and the text
  // expected under the next words. "蓝色" isn't what was sent, so it is an original itself. "精选红色"
  // is exactly what was sent, so the save did arrive and the original is "红色".
  for (const [value1, text] of [
    ['蓝色', '热卖蓝色'],
    ['精选红色', '热卖红色'],
  ] as const) {
    const { preview, apply, save, state } = product([['a', '红色']]);
    save.before = () => {
      throw new Error('没有回答');
    };
    await assert.rejects(apply(preview({ rules: [RULE] }).token));
    preview({ rules: [] });
    // Works on a copy and puts it in as a new draft, as a save that arrives late would, with a
    // higher revision.
    const { form } = structuredClone(state.draft);
    Object.assign(form.skus?.[0] ?? {}, { value1 });
    state.draft = { revision: 2, form };
    assert.deepEqual(valuesOf(preview({ rules: [{ ...RULE, prefix: '热卖' }] })), [text]);
  }
});

test('a draft that was stored with other texts is a failure', async () => {
  const { preview, apply, save, job } = product([['a', '红色']]);
  // The save succeeds, but the answer has "精选" without the original. The apply has to compare the
  // answer with what it sent, and must not record the words as applied.
  save.before = form => ({ ...form, skus: form.skus?.map(sku => ({ ...sku, value1: '精选' })) });
  await assert.rejects(apply(preview({ rules: [RULE] }).token), /回读不一致/);
  assert.equal(job.preparation.sku_copy, undefined);
});

test('an apply takes the price proof and the marketplace rules along', async () => {
  const { preview, apply, state } = product([['a', '红色']]);
  const [sku] = state.draft.form.skus ?? [];
  Object.assign(sku ?? {}, { source_pricing: { cost: 1, values: ['红色', ''] } });
  // Starts with no applied values, so the entry checked at the end can only come from the apply.
  state.draft.form.sku_text_rules = { applied_values: [] } as never;
  const { form } = await apply(preview({ rules: [RULE] }).token);
  // The cost stays, and only the texts that the price belongs to follow the new wording.
  assert.deepEqual(form.skus?.[0]?.source_pricing, { cost: 1, values: ['精选红色', ''] });
  assert.deepEqual(form.sku_text_rules?.applied_values, [{ id: 'a', value1: '精选红色', value2: '' }]);
});

test('a planned text keeps the original, and says nothing that no fact supports', () => {
  // The first fact is confirmed and the second is pending, so only the first can support words.
  const facts = [
    {
      id: 'f1',
      field: '材质',
      value: '304不锈钢、双层、SUS304、24小时',
      source: '',
      status: 'confirmed' as const,
    },
    { id: 'f2', field: '', value: '带杯刷', source: '', status: 'pending' as const },
  ];
  const { preview } = product([['a', '500ml（2只装）']], { facts });
  const planned = (value1: string, more = {}) =>
    preview({ rows: [{ id: 'a', value1, value2: '', fact_ids: [] }], ...more });
  // Returns whether the text was repaired, and checks on the way that a repair is reported exactly
  // when the text has changed.
  const repaired = (value1: string) => {
    const { rows, repairs } = planned(value1, { preserve_unsupported: true });
    assert.equal(repairs.length, rows[0]?.value1 === value1 ? 0 : 1);
    return repairs.length === 1;
  };
  // These stay as they are: the facts support "SUS304", "24小时", "双层" and "304不锈钢", and the
  // product's name "保温杯(大号)" supports "大号保温杯". Other brackets, spaces or a slash within the
  // original are accepted too.
  const kept = [
    'SUS304 24小时 500ml2只装',
    '500ml 2只装',
    '大号保温杯 500ml/2只装',
    '双层 500ml(2只装)',
    '304不锈钢500ml2只装',
  ];
  for (const text of kept) assert.equal(repaired(text), false, text);
  // "带杯刷" occurs only in the pending fact and "抗菌" in none, so both texts are repaired.
  for (const text of ['带杯刷 500ml 2只装', '抗菌500ml2只装']) assert.equal(repaired(text), true, text);
  // Without `preserve_unsupported` the same unsupported word stays in the preview, but "食品级" in
  // the next line is refused outright.
  assert.deepEqual(valuesOf(planned('抗菌500ml2只装')), ['抗菌500ml2只装']);
  assert.throws(() => planned('食品级500ml2只装'), /食品级/);
  assert.throws(() => planned('500ml 3只装'), /必须完整保留/);
  assert.throws(() => planned('大'.repeat(31)));
  assert.throws(() => preview({ rows: [{ id: 'b', value1: '500ml（2只装）', value2: '' }] }));
  assert.throws(() => preview({ rows: [null] }), /规格文案/);
});

test('no words may change what an original says', () => {
  // Each text is close to its original and may even contain all its characters, but says something
  // else: "2只装" is part of "12只装", and "1-2人用" without its hyphen reads "12人用". A plain search for
  // the original would accept several of them.
  const changed = [
    ['2只装', '12只装'],
    ['500ml', '0.500ml'],
    ['1-2人用', '12人用'],
    ['12人用', '1-2人用'],
    ['2人用', '1-2人用'],
    ['4-6寸', '46寸'],
    ['长5', '长5.5'],
    ['带盖', '不带盖'],
    ['-25℃', '25℃'],
    ['25℃', '防冻液-25℃'],
    ['L', 'XL'],
    ['XL', '2XL'],
    ['100m', '100ml'],
    ['500ml', '2*500ml'],
  ] as const;
  for (const [original, text] of changed) {
    const { preview } = product([['a', original]]);
    const rows = [{ id: 'a', value1: text, value2: '' }];
    // `preserve_unsupported` is set, yet a damaged original is an error here and not something to
    // repair.
    assert.throws(() => preview({ rows, preserve_unsupported: true }), /必须完整保留/, text);
  }
  const { preview } = product([['a', '2只装']]);
  // Rules go through the same idea with words in front: "1" makes "12只装", "1+" joins two numbers,
  // and "不（" negates in spite of the bracket.
  for (const prefix of ['1', '1+', '不（'])
    assert.throws(() => preview({ rules: [{ ...RULE, prefix }] }), /误解原规格“2只装”/);
  // Digits nearby are fine as long as the original stands on its own once: after a space, after a
  // slash, or after a foreign word, as in "NEW2 只装".
  for (const value1 of ['买2送1 2只装', '12只装/2只装', 'NEW2 只装'])
    assert.deepEqual(valuesOf(preview({ rows: [{ id: 'a', value1, value2: '' }] })), [value1]);
});

test('a fact supports words only on the SKUs that it is true of', () => {
  const fact = { field: '', source: '', status: 'confirmed' as const };
  // One fact is limited by SKU id and the other by a text that the SKU must have. Both are true of
  // "b" only, so "a" is the one that gets repaired.
  const facts = [
    { ...fact, id: 'f1', value: '双层', sku_ids: ['b'] },
    { ...fact, id: 'f2', value: '加厚', requires: '蓝' },
  ];
  const skus: Texts = [
    ['a', '红色'],
    ['b', '蓝色'],
  ];
  const { preview } = product(skus, { facts });
  for (const word of ['双层', '加厚']) {
    const rows = skus.map(([id, color]) => ({ id, value1: word + color, value2: '' }));
    const { repairs } = preview({ rows, preserve_unsupported: true });
    assert.deepEqual(
      repairs.map(({ id }) => id),
      ['a'],
    );
  }
});

test('two SKUs never get the same texts', async () => {
  const { preview, replace } = product([
    ['a', '红色'],
    ['b', '大红色'],
  ]);
  // "大" before "红色" would make "a" equal to "b". The replacement in the next line causes the same
  // clash from the other side, by shortening "大红色".
  assert.throws(() => preview({ rules: [{ ...RULE, prefix: '大', sku_ids: ['a'] }] }));
  await assert.rejects(replace('大', ''));
});

test('words around the originals are replaced, but never the originals', async () => {
  const { preview, apply } = product([
    ['a', '红色'],
    ['b', '精选色'],
  ]);
  await apply(preview({ rules: [{ ...RULE, suffix: '款' }] }).token);
  // "$&" stands for the match in a replacement pattern of `String.replace`. It has to arrive as
  // plain characters, so the replacement can't be handed over as such a pattern.
  const request = { operation: 'replace', search: '精选', replacement: '$&', part: 'both' };
  const replaced = preview({ ...request, rules: [{ dimension: 'value1' }] });
  // The draft has "精选精选色款" for "b". Only the first "精选" is a prefix; the second belongs to the
  // original and stays.
  assert.deepEqual(valuesOf(replaced), ['$&红色款', '$&精选色款']);
  assert.deepEqual(
    replaced.claims.map(({ text }) => text),
    ['$&'],
  );
  // The suffix "款" doesn't contain the search text, so with this `part` nothing changes, although
  // the prefix does contain it.
  const suffixOnly = preview({ ...request, part: 'suffix', rules: [{ dimension: 'value1' }] });
  assert.deepEqual(valuesOf(suffixOnly), ['精选红色款', '精选精选色款']);
});

test('a replacement in the words keeps what the original says', async () => {
  const { preview, apply, replace, texts } = product([['a', '500ml(2只装)']]);
  await apply(preview({ rules: [{ ...RULE, prefix: '316不锈钢 ' }] }).token);
  // The draft says "316不锈钢 500ml(2只装)". The first two pairs touch the original itself. The third
  // removes the space as well and would give "316500ml", and the last puts a "不" before the
  // original.
  for (const [search, replacement] of [
    ['500', '800'],
    ['(2只装)', ''],
    ['不锈钢 ', ''],
    ['316不锈钢', '不'],
  ] as const)
    await assert.rejects(replace(search, replacement), /没有完整保留原规格“500ml\(2只装\)”/, search);
  await replace('316不锈钢 ', '$&大号');
  assert.deepEqual(texts(), ['$&大号500ml(2只装)']);
});

test('a typed text becomes an original unless a source table has another one', async () => {
  // The source table says "1个装" where the draft says "2个装". For this SKU the table decides, while
  // "b" has no row there and keeps what was typed.
  const row = { id: 'a', source_sku_code: 'S1', value1: '500ml', value2: '1个装' };
  const { preview, apply, replace, state, job } = product(
    [
      ['a', '500ml', '2个装'],
      ['b', '800ml'],
    ],
    { matrix: { applied_rows: [row] } as never },
  );
  Object.assign(state.draft.form.skus?.[0] ?? {}, { source_sku_code: 'S1', source_pricing: {} });
  await apply(preview({ rules: [RULE] }).token);
  // The price is that of one piece. Words beside another text don't change this.
  const accepted = { id: 'a', value1: '精选500ml', value2: '1个装' };
  assert.deepEqual(job.preparation.sku_copy?.applied[0], accepted);
  assert.deepEqual(state.draft.form.skus?.[0]?.source_pricing?.values, ['精选500ml', '1个装']);

  await apply(preview({ restore: true }).token);
  await apply(preview({ rules: [RULE] }).token);
  await replace('精选', '热卖');
  assert.deepEqual(job.preparation.sku_copy?.applied[0], { ...accepted, value1: '热卖500ml' });
  // Types new sizes behind the applied prefix. A preview without rules shows them as they are, but
  // a restore returns "a" to the table's "500ml". "b" gets "601ml", the typed text without "热卖".
  for (const sku of state.draft.form.skus ?? []) sku.value1 = sku.id === 'a' ? '热卖600ml' : '热卖601ml';
  assert.deepEqual(valuesOf(preview({ rules: [] })), ['热卖600ml', '热卖601ml']);
  assert.deepEqual(valuesOf(preview({ restore: true })), ['500ml', '601ml']);
});

test('with typed prices, a text that was typed over one of a source table stays under the next words', async () => {
  const row = { id: 'a', source_sku_code: 'S1', value1: '500ml', value2: '' };
  const matrix = { applied_rows: [row] } as never;
  // The price mode makes the difference to the test before: here the typed "550ml" wins over the
  // table's "500ml".
  const { preview, apply, state, texts } = product([['a', '500ml']], { matrix, pricing: { mode: 'direct' } });
  const [sku] = state.draft.form.skus ?? [];
  Object.assign(sku ?? {}, { source_sku_code: 'S1', value1: '550ml' });
  await apply(preview({ rules: [RULE] }).token);
  assert.deepEqual(texts(), ['精选550ml']);
  // The prefix is recognised as an applied word, so only "600ml" becomes the new original, and a
  // restore gives that back.
  for (const sku of state.draft.form.skus ?? []) sku.value1 = '精选600ml';
  await apply(preview({ rules: [{ ...RULE, prefix: '热卖' }] }).token);
  assert.deepEqual(texts(), ['热卖600ml']);
  assert.deepEqual(valuesOf(preview({ restore: true })), ['600ml']);
});

test('without a source, a replacement is saved, stays under the next words, and is undone by a restore', async () => {
  // Each case has the search text, the replacement, the draft's text afterwards, and the original
  // that the next words go around. The draft starts as "精选红色款". In the third case the match runs
  // from prefix into original, so "品" moves into the original and "精" remains a word. In the last
  // one the suffix becomes part of the original.
  const cases = [
    ['红', '酒红', '精选酒红色款', '酒红色'],
    ['精选', '热卖', '热卖红色款', '红色'],
    ['选红', '品橙', '精品橙色款', '品橙色'],
    ['色', '', '精选红款', '红'],
    ['色款', '调款', '精选红调款', '红调款'],
  ] as const;
  for (const [search, replacement, text, original] of cases) {
    const { preview, apply, replace, texts } = product([['a', '红色']], {}, 'originals');
    await apply(preview({ rules: [{ ...RULE, suffix: '款' }] }).token);
    await replace(search, replacement);
    assert.deepEqual(texts(), [text]);
    // A replacement that finds nothing must not disturb what the previous one recorded.
    await replace('没有这个词', '');
    await apply(preview({ rules: [{ ...RULE, prefix: '新品' }] }).token);
    assert.deepEqual(texts(), [`新品${original}`]);
    await apply(preview({ restore: true }).token);
    // The restore goes back beyond the replacement to "红色", and the next preview starts from there
    // too.
    assert.deepEqual(texts(), ['红色']);
    assert.deepEqual(valuesOf(preview({ rules: [RULE] })), ['精选红色']);
  }
});

test('words for the other text do not bring a replaced word back', async () => {
  const skus: Texts = [
    ['a', '红色', 'M'],
    ['b', '蓝色', 'L'],
  ];
  // In the second case only "a" is replaced, so the earlier rule still has to hold for "b" alone.
  const cases: [scope: Payload, texts: string[]][] = [
    [{ scope: 'all' }, ['热卖红色', '热卖蓝色']],
    [{ scope: 'selected', sku_ids: ['a'] }, ['热卖红色', '精选蓝色']],
  ];
  for (const replaces of ['originals', 'words'] as const)
    for (const [scope, texts] of cases) {
      const { preview, apply, replace, job } = product(skus, {}, replaces);
      await apply(preview({ rules: [RULE] }).token);
      await replace('精选', '热卖', scope);
      // Sends the recorded rules back with one more for `value2`, as a client does that keeps the
      // existing words. If the record still had "精选" for all SKUs, "a" would get it back.
      const rules = job.preparation.sku_copy?.rules ?? [];
      const next = preview({ rules: [...rules, { ...RULE, dimension: 'value2', prefix: '加大' }] });
      assert.deepEqual(valuesOf(next), texts);
    }
});

test('a replaced word is never taken for the original', async () => {
  const { preview, apply, replace, texts } = product([['a', '黑色']], {}, 'originals');
  // The prefix contains the original, so "黑色" occurs twice in "黑色星期五 黑色", and it isn't evident
  // which one is the original once the words change.
  await apply(preview({ rules: [{ ...RULE, prefix: '黑色星期五 ' }] }).token);
  await assert.rejects(replace('黑色星期五', '双十二'), /请先恢复原规格/);
  const around = {
    operation: 'replace',
    search: '星期五',
    replacement: '',
    part: 'both',
    rules: [{ dimension: 'value1' }],
  };
  // Removing "星期五" would leave "黑色" as the prefix, a repetition of the original.
  assert.throws(() => preview(around), /重复了原规格/);
  assert.deepEqual(texts(), ['黑色星期五 黑色']);
});

test('a replacement next to an original does not change what it says', async () => {
  const { preview, apply, replace, texts } = product([['a', '500ml']], {}, 'originals');
  await apply(preview({ rules: [{ ...RULE, prefix: '316不锈钢' }] }).token);
  // The result would be "304500ml", where the number of the steel runs on into the size.
  await assert.rejects(replace('316不锈钢', '304'), /误解原规格“500ml”/);
  assert.deepEqual(texts(), ['316不锈钢500ml']);
});

test('a replacement needs a text and a scope', async () => {
  const { replace, job } = product([['a', '红色']]);
  await assert.rejects(replace('', '蓝'), { message: '替换原文不能为空' });
  await assert.rejects(replace('红\n', '蓝'), { message: '营销文案替换文字格式错误' });
  await assert.rejects(replace('红', '蓝', { scope: 'some' }), { message: '替换范围无效' });
  await assert.rejects(replace('红', '蓝', { scope: 'selected' }));
  await assert.rejects(replace('红', '蓝', { scope: 'selected', sku_ids: ['constructor'] }), /范围已变化/);
  // Only "红" is replaced, so the text would have 30 + 1 = 31 characters.
  await assert.rejects(replace('红', '红'.repeat(30)), /最终规格超出用户暂定/);
  // No match is a result and not an error. The revision is still 1 afterwards, so neither this
  // call nor the refused ones reported a change.
  assert.equal((await replace('绿', '蓝')).hit_sku_count, 0);
  assert.equal(job.preparation.revision, 1);
});

test('imported words are confirmed for this product only', () => {
  const record = {
    status: 'user_confirmed',
    confirmation_source: '厂家',
    confirmed_at: '2026-12-01',
    confirmed_by: '王',
    scope: 'SPU：A-1（杯子）',
    texts: ['精选'],
    conditions: '厂家说明',
    source: '说明书',
    source_sha256: 'abc',
  };
  const preparation = {
    matrix: { spu_code: 'A-1' } as never,
    attachments: [{ id: 'f', name: 'a.pdf', sha256: 'abc' }],
  };
  const { engine, job, state, preview } = product([['a', '红色']], preparation);
  const take = (changes = {}) => engine.importClaims(job, state.draft, { record: { ...record, ...changes } });
  // The counts are one above the limits of 100 texts and 1000 characters. "A-12" begins with the
  // product's code but is another one, and "def" is the digest of no attachment.
  const refused = [
    { status: 'draft' },
    { confirmed_by: '' },
    { texts: Array(101).fill('精') },
    { texts: ['精'.repeat(1001)] },
    { scope: 'SPU：A-12' },
    { source_sha256: 'def' },
  ];
  for (const changes of refused) assert.throws(() => take(changes), JSON.stringify(changes));
  take();
  const [claim] = preview({ rules: [RULE] }).claims;
  // The rule has no conditions of its own, so the claim takes "厂家说明" from the imported record.
  assert.deepEqual([claim?.confirmed, claim?.conditions], [true, '厂家说明']);
  // The name is part of the digest that claims are tied to. The imported claim is still stored,
  // but belongs to another scope now.
  job.preparation.name = '杯子';
  assert.equal(preview({ rules: [RULE] }).claims[0]?.confirmed, false);
});

test('a seal on a product without a lid is pointed out', () => {
  const originals = {
    a: { id: 'a', value1: '500ml', value2: '不带盖' },
    b: { id: 'b', value1: '带盖', value2: '' },
  };
  // The rows are changed in place, so they are made from a clone. Without it the originals would
  // get the words as well.
  const rows = applyPrefixSuffixRows(structuredClone(Object.values(originals)), originals, [
    { ...RULE, prefix: '密封' },
  ]);
  assert.deepEqual(
    factConflictWarnings(rows, originals).map(({ id, dimension }) => [id, dimension]),
    [['a', 'value1']],
  );
});
