/*
 * Runs the hooks for a draft's rules in a small mounted component, with a fake clock and a bridge
 * whose requests are answered by hand. A test usually renders a form with show, moves the clock
 * past the 600 ms pause with pass, and then replies to an entry of requests, in whatever order it
 * needs. The draft, the latest hook result and the number of reports are module variables, which
 * the component and change keep up to date.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { AttributeRequest, AttributeSchema } from '../../../contract/listings/category-rules.ts';
import type { Draft, DraftForm } from '../../../contract/listings/drafts.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import { attributeScope } from '../../../contract/readiness/index.ts';
import { ActionModal } from '../../kit/actions/index.ts';
import { patchedForm } from '../draft-editor/index.ts';
import { useDraftRules, useReportedState } from './draft-rules.ts';
import { useMeantValues } from './source-values.ts';

/**
 * In the order of asking. Answered requests stay in the list, so an index keeps its meaning until
 * the test ends.
 */
const requests: {
  payload: AttributeRequest;
  reply(schema: AttributeSchema): void;
  fail(why: Error): void;
}[] = [];
Object.assign(window, {
  listingApp: {
    // The promise stays open until a test settles it, which allows late answers, swapped answers
    // and none at all.
    invoke: (_type: string, payload: AttributeRequest) =>
      new Promise((reply, fail) => requests.push({ payload, reply, fail })),
  },
});

/**
 * The name ends up in sources, where a test can see which answer is on screen.
 */
const rulesNamed = (name: string, more?: Partial<AttributeSchema>): AttributeSchema => ({
  fields: [],
  sources: [name],
  warnings: [],
  platform: true,
  ...more,
});
/**
 * Two levels are enough for a read, so the third one is empty by default.
 */
const draft = (form: DraftForm): Draft =>
  testDraft({ form: { store_id: 's1', category1: '家居', category2: '收纳', category3: '', ...form } });

let item: Draft;
/**
 * Comes from the last render. Its functions belong to the store and category of that render, so
 * take them from here anew after each change.
 */
let rules: ReturnType<typeof useDraftRules>;
let reports = 0;
function Panel({ item }: { item: Draft }) {
  rules = useDraftRules(item, change);
  useMeantValues(item, rules.state, true, change);
  useReportedState(rules.state, () => {
    reports += 1;
  });
  return null;
}
let root: ReturnType<typeof createRoot>;
/**
 * Merges into the present form, so a test names only what changes. The rest of the draft is built
 * anew, and source_attributes would be lost.
 */
const show = (form: DraftForm) => {
  item = draft({ ...item?.form, ...form });
  return act(async () => root.render(<Panel item={item} />));
};
/**
 * Applies a patch as the page would and renders at once. It has no act of its own, so it has to be
 * called within one.
 */
const change: Parameters<typeof useDraftRules>[1] = patch => {
  item = { ...item, form: patchedForm(item.form, patch) };
  root.render(<Panel item={item} />);
};
const pass = (ms: number) => act(async () => mock.timers.tick(ms));
const asked = () => requests.map(({ payload }) => payload.categories.join('/'));

beforeEach(() => {
  // Has to come before the first render, or the pause would run on the real clock.
  mock.timers.enable({ apis: ['setTimeout'] });
  item = draft({});
  reports = 0;
  root = createRoot(document.getElementById('root') as HTMLElement);
});
afterEach(async () => {
  // Unmounts while the clock is still fake, so that no timer of this test reaches the next one.
  await act(async () => root.unmount());
  mock.timers.reset();
  // Emptied in place, because the bridge holds on to this same array.
  requests.length = 0;
});

test('quick changes cause one read, and without a second level there is none', async () => {
  await show({});
  await pass(500);
  // Comes after 500 of 600 ms and starts the pause again, as does the next change. Only 箱 gets its
  // full 600 ms.
  await show({ category3: '盒' });
  await pass(500);
  await show({ category3: '箱' });
  await pass(600);
  assert.deepEqual(asked(), ['家居/收纳/箱']);
  await show({ category2: '', category3: '' });
  await pass(1000);
  assert.equal(requests.length, 1);
  assert.equal(rules.reading, false);
});

test('a late answer for another category is dropped, and equal rules are reported once', async () => {
  await show({ category3: '盒' });
  await pass(600);
  await show({ category3: '箱' });
  await pass(600);
  await act(async () => requests[1]?.reply(rulesNamed('箱')));
  // The older request is answered last and must not replace the rules for 箱.
  await act(async () => requests[0]?.reply(rulesNamed('盒')));
  assert.deepEqual(rules.state.schema.sources, ['箱']);

  const before = reports;
  await act(async () => rules.reload());
  await pass(600);
  await act(async () => requests[2]?.reply(rulesNamed('箱')));
  // The reply is a new object with equal content. The state has to stay the same object, since
  // useReportedState reports each new one.
  assert.equal(reports, before);
});

test('what only another of the stores requires is asked from the beginning, until that store is dropped', async () => {
  const field = (name: string, required: boolean) => ({ name, required, options: [] }) as never;
  await show({ category3: '盒', store_ids: ['s1', 's2'] });
  await pass(600);
  // Sorted by store, so that the test doesn't depend on which store is asked first.
  const [first, second] = requests.toSorted((a, b) =>
    String(a.payload.store_id).localeCompare(String(b.payload.store_id)),
  );
  await act(async () =>
    first?.reply(rulesNamed('一', { fields: [field('材质', true), field('产地', false)] })),
  );
  await act(async () =>
    second?.reply(
      rulesNamed('二', { fields: [field('产地', true), field('标准', true), field('场景', false)] }),
    ),
  );
  const asked = () => rules.state.schema.fields.filter(({ required }) => required).map(({ name }) => name);
  // 产地 is optional in s1 but required in s2, and 标准 is known only to s2. 场景 is required by
  // neither.
  assert.deepEqual(asked(), ['材质', '产地', '标准']);
  await show({ store_ids: ['s1'] });
  // No time passes and no reply comes: the remaining store's rules are enough.
  assert.deepEqual(asked(), ['材质']);
});

test('a value of the source product becomes the option that it means, but only after a change', async () => {
  const fields = [{ name: '材质', options: ['塑料', '金属'], options_complete: true }] as never;
  const answer = async () => {
    await pass(600);
    // Replying twice to one request has no effect, so this also serves a step that asks for
    // nothing new.
    await act(async () => requests.at(-1)?.reply(rulesNamed('平台', { fields })));
    return item.form.attributes?.map(({ value }) => value);
  };
  const source = [{ name: '材质', value: 'PP' }];
  item = { ...item, source_attributes: source };
  const shown = async (form: DraftForm) => {
    item = { ...draft({ ...item.form, ...form }), source_attributes: source };
    await act(async () => root.render(<Panel item={item} />));
    return answer();
  };
  assert.deepEqual(await shown({ category3: '盒', attributes: source }), ['PP']);
  assert.deepEqual(await shown({ category3: '箱' }), ['塑料']);
  // The seller fills the listing with the same product again.
  assert.deepEqual(await shown({ attributes: [...source] }), ['塑料']);
  // 竹子 isn't the source product's value, so it stays although the options don't contain it.
  assert.deepEqual(await shown({ category3: '篮', attributes: [{ name: '材质', value: '竹子' }] }), ['竹子']);
});

test('a read without an answer ends with a warning', async () => {
  await show({});
  await pass(600);
  await pass(30_000);
  assert.equal(rules.reading, false);
  assert.match(rules.state.schema.warnings.join(), /没能读到/);

  // Not awaited, because the read ends only when the clock moves on.
  await act(async () => void rules.refresh());
  await pass(60_000);
  assert.equal(rules.refreshing, true);
  await pass(60_000);
  assert.equal(rules.refreshing, false);
  // Both are still unread.
  assert.match(rules.state.schema.warnings.join(), /没能读到类目属性.*没能读到平台属性：.*没有答复/);
});

test('a fresh read is refused when it was for another store or category', async t => {
  const warn = t.mock.method(message, 'warning', () => undefined);
  await show({});
  await act(async () => void rules.refresh());
  await show({ store_id: '另一家' });
  // The first request is the fresh read, since the pause before the ordinary one hasn't passed.
  await act(async () => requests[0]?.reply(rulesNamed('平台')));
  assert.match(String(warn.mock.calls[0]?.arguments[0]), /有改动/);
  assert.deepEqual(rules.state.schema.sources, []);
  assert.equal(rules.refreshing, false);
});

test('a different category of the marketplace is taken over only when the seller agrees', async t => {
  // No dialog opens. The test agrees by calling the onOk that was handed over.
  const confirm = t.mock.method(ActionModal, 'confirm', () => undefined);
  const read = async (path: string[]) => {
    await act(async () => void rules.refresh());
    await act(async () => requests.at(-1)?.reply(rulesNamed(path.join('/'), { category_path: path })));
    return confirm.mock.calls.at(-1)?.arguments[0]?.onOk;
  };
  await show({ category3: '盒', attributes: [{ name: '材质', value: '棉' }] });
  // The same category needs no consent, so confirm wasn't called and there is no onOk.
  assert.equal(await read(['家居', '收纳', '盒']), undefined);
  assert.deepEqual(rules.state.schema.sources, ['家居/收纳/盒']);

  const outdated = await read(['家居', '收纳', '箱']);
  await show({ store_id: '另一家' });
  // The store changed while the question was open, so agreeing fails before the form is touched.
  assert.throws(() => outdated?.(), /有改动/);
  assert.equal(item.form.category3, '盒');

  const agree = await read(['家居', '收纳', '箱', '大号']);
  await act(async () => agree?.());
  // The form has three levels, so 大号 is dropped, while sources still shows the full path.
  assert.equal(item.form.category3, '箱');
  assert.deepEqual(item.form.attributes, [{ name: '材质', value: '棉' }]);
  assert.equal(rules.state.scope, attributeScope(item));
  assert.deepEqual(rules.state.schema.sources, ['家居/收纳/箱/大号']);
  assert.equal(rules.state.schema.source_confirmed, true);
  // Agreeing also starts an ordinary read, which asks for the new category after the pause.
  await pass(600);
  assert.equal(asked().at(-1), '家居/收纳/箱');
});
