/*
 * Drives the draft editor through its public methods while an in-memory sidecar answers its
 * commands. The replaced `window.listingApp.invoke` logs a command in `sent`, then looks for a
 * handler in `answers` and after that in `usual`, whose handlers read and write `stored`. Time is
 * mocked, so the autosave delay and the time limits move only when a test calls `pass`. What a
 * test sees comes from `state()`, `stored`, `sent`, `questions` and `localStorage`. `localStorage`
 * outlives an editor within one test, so opening a second editor plays a restart of the program.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import type { Draft, DraftCheck, DraftForm, Publication } from '../../../contract/listings/drafts.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import {
  DRAFT_GONE,
  DRAFT_LOCKED,
  REVISION_CONFLICT,
  SETUP_REQUIRED_PHRASE,
  SIDECAR_ENDED,
} from '../../../contract/recognized-messages.ts';
import { sellerText } from '../../../contract/seller-texts/index.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import type { Ask, Question } from '../../kit/actions/index.ts';
import { chooseStores } from '../store-prices-and-stocks.ts';
import { createDraftEditor, type DraftEditor } from './index.ts';

/**
 * With `never` as the parameter, handlers with different payload types all fit into one table. The
 * price is that the caller has to cast what it passes.
 */
type Answer = (payload: never) => unknown;

/**
 * The three counts differ, so a text that mixes up stores, SKUs and images fails the test of the
 * action messages.
 */
const CHECK: DraftCheck = {
  ok: true,
  requires_confirmation: false,
  errors: [],
  warnings: [],
  store_count: 1,
  sku_count: 2,
  image_count: 3,
  checked_at: '',
  store_reviews: [],
};

/** The drafts as a sidecar keeps them. */
let stored: Record<string, Draft>;
/** What was sent, in its order. */
let sent: string[];
/** Answers that differ from the sidecar's usual ones. */
let answers: Record<string, Answer>;
/**
 * What the editor has asked, oldest first. A test may empty it or pop from it to count from there.
 */
let questions: Question[];
/**
 * The answer to the next question. It is read when the question is asked, so a test sets it before
 * the step that asks.
 */
let agreed: boolean;

/**
 * Creation ignores its payload: the draft gets the id `new` and an empty form, also when a copy is
 * asked for. A second creation in the same test replaces the first.
 */
const usual: Record<string, Answer> = {
  'builder.list': () =>
    Object.values(stored).map(({ id, form, state }) => ({ id, title: form.title, state })),
  'builder.get': ({ id }: { id: string }) => stored[id] ?? fail(DRAFT_GONE),
  'builder.create': () => add('new', {}),
  'builder.delete': ({ id }: { id: string }) => void delete stored[id],
  'builder.save': ({ id, revision, form }: Pick<Draft, 'id' | 'revision' | 'form'>) => {
    const draft = stored[id] ?? fail(DRAFT_GONE);
    // The revision check comes before the write, so a refused save leaves the stored draft as it
    // was. A save that names revision 1 is accepted only while 1 is stored, and the answer then
    // carries 2.
    if (draft.revision !== revision) fail(REVISION_CONFLICT);
    stored[id] = { ...draft, form, revision: revision + 1 };
    return stored[id];
  },
  'builder.check': () => CHECK,
  'stores.list': () => [{ record_id: 's1' }],
};

/**
 * Payload and answer are both cloned, as if they crossed a process border. Otherwise the editor
 * and `stored` could share an object, and a change on one side would show on the other without any
 * command. The command is logged before it is answered, so failed and unanswered ones count too.
 */
async function invoke(type: string, payload: object) {
  const copy = structuredClone(payload);
  const { form } = copy as { form?: DraftForm };
  sent.push(form ? `${type} ${form.title}` : type);
  return structuredClone(await (answers[type] ?? usual[type])?.(copy as never));
}
Object.assign(window, { listingApp: { invoke } });

const ask: Ask = async question => {
  questions.push(question);
  return agreed;
};

/**
 * Replaces a draft that has the same id, including its revision. The returned object is the stored
 * one itself and not a copy.
 */
function add(id: string, form: DraftForm): Draft {
  stored[id] = testDraft({ id, form });
  return stored[id];
}

/**
 * The return type `never` allows it on the right of `??`, where the result then counts as a found
 * draft.
 */
function fail(message: string): never {
  throw new Error(message);
}

/** Holds the answers to saves back until it is called. */
function holdSaves(): () => void {
  // Held saves reach the usual handler only after the release, so their revision is compared with
  // what is stored at that moment. Later saves pass straight through, because the promise stays
  // resolved.
  const { promise, resolve } = Promise.withResolvers<void>();
  answers['builder.save'] = async payload => {
    await promise;
    return usual['builder.save']?.(payload);
  };
  return resolve;
}

/**
 * Stands for a command without an answer. Only a time limit can end the wait for it.
 */
const never = () => new Promise(() => {});
const saves = () => sent.filter(command => command.startsWith('builder.save'));
const title = (editor: DraftEditor) => editor.state().draft?.form.title;

/** Lets this time pass, and waits until all that follows is done. */
async function pass(ms = 0): Promise<void> {
  // Work that is already under way must first get to setting its timers, or the tick would pass
  // them by. A timer that is set as a result of the tick counts from the new time, which is why
  // tests first pass 500 to send a save and then 30_000 to reach its limit.
  await settle();
  mock.timers.tick(ms);
  await settle();
}
async function settle(): Promise<void> {
  // `setTimeout` is mocked, so waiting goes by turns of the microtask queue. A chain of more than
  // 40 awaits would not be finished here.
  for (let turn = 0; turn < 40; turn++) await Promise.resolve();
}

/**
 * Remembers the id as the draft that was open last, since `start` without an argument reads it
 * from there. The log is emptied afterwards, so tests see only what follows the opening. `stored`,
 * `answers` and the other kept entries stay, which lets a second call find the edits of the first
 * editor.
 */
async function open(id = 'a'): Promise<DraftEditor> {
  localStorage.setItem('builder.selected', id);
  const editor = createDraftEditor(ask);
  await editor.start();
  await settle();
  sent = [];
  return editor;
}

beforeEach(() => {
  // The reset has to come first: enabling timers that are already mocked throws. It also drops
  // timers that editors of the previous test have left behind.
  mock.timers.reset();
  mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  localStorage.clear();
  stored = {};
  add('a', { title: 'old', brand: 'kept' });
  add('b', { title: 'other' });
  sent = [];
  answers = {};
  questions = [];
  agreed = true;
});

test('continuous editing is saved once, half a second after the last edit', async () => {
  const editor = await open();
  for (const text of ['n', 'ne', 'new']) {
    editor.editBuilderForm({ title: text });
    // The edits come at 0, 400 and 800 ms, and each starts the wait anew. After the loop 400 ms
    // have passed since the last one, so nothing is sent until the 100 ms below complete the 500.
    await pass(400);
  }
  assert.deepEqual(saves(), []);
  await pass(100);
  assert.deepEqual(saves(), ['builder.save new']);
  assert.deepEqual(stored.a?.form, { title: 'new', brand: 'kept' });
  assert.equal(editor.state().saveStatus, '已保存到本机');
  // The copy of unsaved edits that is kept for a crash must go once they are stored, or the next
  // start would offer them as lost.
  assert.equal(localStorage.getItem('builder.unsaved:a'), null);
});

test('an edit during a save stays, and follows with the new revision', async () => {
  const editor = await open();
  const answerSaves = holdSaves();
  editor.editBuilderForm({ title: 'first' });
  await pass(500);
  editor.editBuilderForm(({ brand }) => ({ title: 'second', brand: `${brand}!` }));
  await pass(500);
  // The delay of the second edit is over, but the first save has no answer yet. Sending now would
  // name revision 1 again and be refused as soon as the first save is stored.
  assert.deepEqual(saves(), ['builder.save first']);
  answerSaves();
  await pass();
  assert.deepEqual(saves(), ['builder.save first', 'builder.save second']);
  assert.deepEqual(stored.a?.form, { title: 'second', brand: 'kept!' });
  // The draft starts at 1, and each of the two saves adds one.
  assert.equal(stored.a?.revision, 3);
});

test('what was typed during a save is offered when the program ends before the next one', async () => {
  const editor = await open();
  const answerSaves = holdSaves();
  editor.editBuilderForm({ title: 'first' });
  await pass(500);
  editor.editBuilderForm({ title: 'second' });
  answerSaves();
  await pass();
  // The first editor is not ended, because `end` would have sent the second title. No time has
  // passed since the answer either, so that title exists only in `localStorage`.
  const next = await open();
  assert.deepEqual([title(next), next.state().lostEdits?.changes], ['first', { title: 'second' }]);
});

test('after a save without an answer the next one works, whether or not the first was stored', async () => {
  for (const arrives of [true, false]) {
    add('a', { title: 'old' });
    const editor = await open();
    answers['builder.save'] = payload => {
      // In the first round the save is stored and only its answer is lost: the sidecar is at
      // revision 2 while the editor last heard of 1. It has to learn this when the limit passes,
      // or the save of `second` would be refused.
      if (arrives) usual['builder.save']?.(payload);
      return never();
    };
    editor.editBuilderForm({ title: 'first' });
    await pass(500);
    await pass(30_000);
    assert.match(editor.state().saveFailure, arrives ? /^$/ : /没有回应/);
    assert.match(editor.state().saveStatus, arrives ? /已保存/ : /待确认/);
    answers = {};
    editor.editBuilderForm({ title: 'second' });
    await pass(500);
    assert.equal(stored.a?.form.title, 'second');
    assert.equal(editor.state().saveFailure, '');
  }
});

test('an image that was added elsewhere is shown, and stops neither a save nor an undo', async () => {
  const editor = await open();
  const image = { id: 'i', name: 'i.png', category: 'main', file: 'i.png', sha256: '' } as const;
  // Revision 2 has the same form and only another image. The save that names revision 1 is
  // refused, so the editor must see that no field was changed elsewhere and save on top of the
  // newer revision.
  stored.a = { ...(stored.a as Draft), revision: 2, assets: [image] };
  editor.editBuilderForm({ title: 'new' });
  await pass(500);
  assert.equal(stored.a?.form.title, 'new');
  assert.deepEqual(editor.state().draft?.assets, [image]);

  editor.applyWithUndo({ title: 'tidy' });
  await pass(500);
  const images = [image, { ...image, id: 'j' }];
  // Only the images and the revision differ from what the editor has saved. The form is the same,
  // so the undo from before must survive the reading.
  stored.a = { ...(stored.a as Draft), revision: 9, assets: images };
  await editor.followStored();
  assert.deepEqual(editor.state().draft?.assets, images);
  editor.undo();
  assert.equal(title(editor), 'new');
});

test('how far the stores are stays known until there is news of them, and is nothing of a copy', async () => {
  const known: Publication = { phase: 'running', published_in: [], published_at: '', failed_in: [] };
  const ready: Draft = { ...add('a', {}), state: 'ready', publication: known };
  stored.a = ready;
  const editor = await open();
  // An answer without `publication` means that nothing is known about it, not that nothing was
  // published.
  const { publication: _, ...answer } = ready;
  editor.acceptBuilderItem(answer);
  assert.deepEqual(editor.state().draft?.publication, known);

  const before = editor.state();
  await editor.followStored();
  // This compares identity: when the reading brings no news, `state()` must return the same
  // object, so that nobody who compares states sees a change.
  assert.equal(editor.state(), before);
  stored.a = { ...ready, publication: { ...known, phase: 'success', published_in: ['ST01'] } };
  await editor.followStored();
  assert.equal(editor.state().draft?.publication?.phase, 'success');
  // Another sidecar may leave out what it doesn't know.
  stored.a = { ...ready, publication: { phase: 'failed' } as Publication };
  await editor.followStored();
  // Fields that the answer leaves out become empty instead of keeping their last value:
  // `published_in` is [] here, although the reading before brought ST01.
  assert.deepEqual(editor.state().draft?.publication, { ...known, phase: 'failed' });
  await editor.createDraft('copy');
  assert.equal(editor.state().draft?.publication, undefined);
});

test('images that are delivered while the seller types stay beside their edits', async () => {
  const skus = [emptySku('s1'), emptySku('s2')];
  add('a', { title: 'old', skus });
  const editor = await open();
  const delivered = skus.map(sku => ({ ...sku, image: 'i' }));
  stored.a = { ...(stored.a as Draft), revision: 2, form: { title: 'old', skus: delivered } };
  // Both sides have changed the same rows, but different values in them: the sidecar the image,
  // the seller the price. The save has to merge them value by value, since taking either list
  // whole would lose one of the two.
  editor.editBuilderForm(({ skus = [] }) => ({ skus: skus.map(sku => ({ ...sku, price: 5 })) }));
  await pass(500);
  assert.equal(editor.state().saveFailure, '');
  assert.deepEqual(
    stored.a?.form.skus,
    delivered.map(sku => ({ ...sku, price: 5 })),
  );
});

test("somebody else's changes are never overwritten: the seller sees them, and can restore their own", async () => {
  const editor = await open();
  stored.a = { ...(stored.a as Draft), revision: 2, form: { title: 'theirs' } };
  editor.editBuilderForm({ title: 'mine' });
  await pass(500);
  assert.equal(editor.state().saveFailure, sellerText(REVISION_CONFLICT));
  assert.equal(editor.state().saveStatus, '保存失败，内容仍在当前页面');
  // A save that is called for rejects, while the automatic one before it only reports through
  // `saveFailure`. Callers can therefore rely on the rejection to stop.
  await assert.rejects(editor.saveBuilderItem());
  assert.equal(stored.a?.form.title, 'theirs');

  await editor.showStored();
  assert.equal(title(editor), 'theirs');
  assert.equal(editor.state().saveFailure, '');
  editor.undo();
  await pass(500);
  // `brand` returns as well, though the stored form had none, because undo puts back the seller's
  // whole form. The save is accepted now, since `showStored` has read revision 2.
  assert.deepEqual(stored.a?.form, { title: 'mine', brand: 'kept' });
});

test('files that were left out are named until the seller has read it, whatever they do meanwhile', async () => {
  const editor = await open();
  const draft = stored.a as Draft;
  editor.acceptBuilderItem({ ...draft, left_out: ['“1.heic”'] });
  editor.acceptBuilderItem({ ...draft, left_out: ['“2.gif”', '“1.heic”'] });
  editor.acceptBuilderItem({ ...draft, left_out: [] });
  editor.editBuilderForm({ title: 'new' });
  await pass(500);
  // Names add up over the answers without duplicates, in the order in which they were first seen.
  // Neither the empty list nor the edit and its save clears them.
  assert.deepEqual(editor.state().leftOut, ['“1.heic”', '“2.gif”']);
  await editor.openDraft('b');
  assert.deepEqual(editor.state().leftOut, []);
});

test('undo restores the whole form, until the next edit', async () => {
  const editor = await open();
  editor.applyWithUndo({ title: 'tidy', store_overrides: {} });
  assert.equal(editor.state().canUndo, true);
  editor.undo();
  // The strict comparison also requires that `store_overrides` is gone and not merely undefined.
  assert.deepEqual(editor.state().draft?.form, { title: 'old', brand: 'kept' });
  editor.applyWithUndo({ title: 'tidy' });
  // Not an edit of the seller's.
  editor.fillIn({ spec1: '颜色' });
  assert.equal(editor.state().canUndo, true);
  editor.editBuilderForm({ brand: 'new' });
  assert.equal(editor.state().canUndo, false);
});

test('a store that was dropped by mistake comes back with its own prices, by an undo or another click', async () => {
  const editor = await open();
  const form = { store_ids: ['s1', 's2'], store_id: 's1', store_overrides: { s1: { k: { price: 9 } } } };
  editor.editBuilderForm(form);
  const offers = () => editor.state().draft?.form.store_overrides;
  // `undo` is passed on without its editor, so it must not depend on `this`.
  for (const takeBack of [editor.undo, () => chooseStores(editor, ['s2', 's1'])]) {
    chooseStores(editor, ['s2']);
    // The smaller choice is saved in between, so the prices can't come back from the stored draft;
    // they have to be remembered on the page.
    await pass(500);
    assert.deepEqual(offers(), {});
    takeBack();
    assert.deepEqual(offers(), form.store_overrides);
  }
  // Without a loss, there is nothing to undo, and what was edited since stays.
  chooseStores(editor, ['s1']);
  assert.equal(editor.state().canUndo, false);
  chooseStores(editor, []);
  editor.editBuilderForm({ title: 'new' });
  chooseStores(editor, ['s1']);
  // The edit of the title came between dropping s1 and choosing it again. The store then returns
  // without its old prices, and the title stays.
  assert.deepEqual([title(editor), offers()], ['new', {}]);
});

test('an action gets the saved draft, and a second one is ignored while it runs', async () => {
  const editor = await open();
  editor.editBuilderForm({ title: 'new' });
  const work = Promise.withResolvers<string>();
  // The task adds the revision that it was given to its result. The result `first2` below thus
  // proves that it got the draft after the save, which had raised the revision from 1 to 2.
  const first = editor.runBuilderAction(({ revision }) => work.promise.then(done => done + revision), '整理');
  await pass();
  assert.equal(editor.state().editable, false);
  const message = { id: 'a', label: '整理', kind: 'loading', text: '整理中，请稍候…' };
  assert.deepEqual(editor.state().message, message);
  // The second action is dropped and not queued: it resolves at once with undefined, while the
  // first goes on.
  assert.equal(await editor.runBuilderAction(() => 'second'), undefined);
  work.resolve('first');
  assert.equal(await first, 'first2');
  assert.equal(editor.state().message?.text, '整理成功');
});

test('an action does not wait for a save twice, and nothing is sent after the seller leaves without saving', async () => {
  const editor = await open();
  const answerSaves = holdSaves();
  editor.editBuilderForm({ title: 'first' });
  await pass(500);
  const action = editor.runBuilderAction(() => 'done');
  // The action joins the save that is under way. When that reaches its limit, the action ends
  // without its task having run and without another save.
  await pass(30_000);
  assert.equal(await action, undefined);
  assert.deepEqual(saves(), ['builder.save first']);

  editor.editBuilderForm({ title: 'second' });
  await pass(500);
  editor.editBuilderForm({ title: 'third' });
  const leaving = editor.mayLeave();
  await pass(3000);
  assert.equal(await leaving, true);
  // The seller has agreed to lose exactly this form, so `end` stops the saves instead of sending a
  // last one. Otherwise `third` would follow as soon as the held saves are answered.
  editor.end();
  answerSaves();
  await pass(500);
  assert.deepEqual(saves(), ['builder.save first', 'builder.save second']);
});

test('an action shows how it ended', async () => {
  const editor = await open();
  const warned: DraftCheck = { ...CHECK, ok: false, requires_confirmation: true, warnings: ['低价'] };
  const cases: [label: string | undefined, task: () => unknown, kind: string | undefined, told: RegExp][] = [
    ['保存填写内容', () => {}, 'success', /^保存成功：填写内容已保存到本机。$/],
    ['检查填写', () => CHECK, 'success', /1 家店铺、2 个SKU、3 张图片/],
    ['检查填写', () => warned, 'warning', /还没有确认/],
    [
      '检查填写',
      () => ({ ...CHECK, ok: false, errors: ['缺标题', '缺主图'] }),
      'error',
      /^填写检查失败：缺标题；缺主图$/,
    ],
    ['创建', () => fail('店铺已停用'), 'error', /^创建失败：店铺已停用$/],
    ['创建', () => fail('服务退出(1)'), 'warning', /^(?!.*失败).*结果未知/],
    [undefined, () => fail('店铺已停用'), undefined, /^店铺已停用$/],
  ];
  for (const [label, task, kind, told] of cases) {
    // Even an empty edit clears the message of the case before. The last case needs this: without
    // a label its text is in `error`, which is read only when there is no message.
    editor.editBuilderForm({});
    await editor.runBuilderAction(task, label);
    const { message, error } = editor.state();
    assert.equal(message?.kind, kind);
    assert.match(message?.text ?? error, told);
  }
});

test('a check is valid until something changes, and the seller approves exactly the listed warnings', async () => {
  const editor = await open();
  answers['builder.check'] = ({ approve_low_prices: approved }: { approve_low_prices: boolean }) =>
    approved ? CHECK : { ...CHECK, ok: false, requires_confirmation: true, warnings: ['A 2元', 'B 1元'] };
  agreed = false;
  assert.equal((await editor.checkWithApproval()).requires_confirmation, true);
  assert.match(questions[0]?.content ?? '', /^A 2元\nB 1元\n/);
  agreed = true;
  const asked = answers['builder.check'];
  answers['builder.check'] = () => ({ ...CHECK, ok: false, requires_confirmation: true, errors: ['缺主图'] });
  await editor.checkWithApproval();
  // With an error in the draft, approving the warnings would not help, so the seller isn't asked
  // and the count stays at 1.
  assert.equal(questions.length, 1);
  answers['builder.check'] = asked;
  assert.equal((await editor.checkWithApproval()).ok, true);
  assert.equal(editor.state().checkCurrent, true);
  // The approved check comes back without warnings, but the page goes on showing the ones that the
  // seller has agreed to.
  assert.deepEqual(editor.state().check?.warnings, ['A 2元', 'B 1元']);
  editor.editBuilderForm({ title: 'new' });
  assert.equal(editor.state().checkCurrent, false);
});

test('a seller who leaves a draft that cannot be saved is asked first, and can restore the edits later', async () => {
  const editor = await open();
  answers['builder.save'] = never;
  editor.editBuilderForm({ title: 'lost' });
  agreed = false;
  const switching = editor.openDraft('b');
  await pass(3000);
  await switching;
  assert.equal(questions.length, 1);
  assert.equal(title(editor), 'lost');

  agreed = true;
  const leaving = editor.mayLeave();
  await pass(3000);
  assert.equal(await leaving, true);
  editor.end();
  answers = {};
  // Brings the unanswered save to its limit after the page was closed. It must not be sent again,
  // although the sidecar would answer now.
  await pass(30_000);
  assert.equal(stored.a?.form.title, 'old');

  const other = await open('b');
  // Lost edits belong to their draft, so another one offers nothing.
  assert.equal(other.state().lostEdits, null);
  other.editBuilderForm({ title: 'another' });
  await other.openDraft('a');
  assert.equal(title(other), 'old');
  assert.equal(other.state().lostEdits?.changes.title, 'lost');
  await other.restoreLostEdits();
  assert.equal(other.state().canUndo, true);
  await pass(500);
  assert.equal(stored.a?.form.title, 'lost');
  assert.equal((await open()).state().lostEdits, null);
});

test('a page that stays open after the seller agreed to leave saves later edits', async () => {
  const editor = await open();
  answers['builder.save'] = never;
  editor.editBuilderForm({ title: 'slow' });
  agreed = true;
  const leaving = editor.mayLeave();
  await pass(3000);
  assert.equal(await leaving, true);
  answers = {};
  // The save of `slow` has to reach its limit first, because the next one waits for it. The
  // agreement to lose edits covers only that form, so the later title is saved.
  await pass(30_000);
  editor.editBuilderForm({ title: 'stayed' });
  await pass(500);
  assert.equal(stored.a?.form.title, 'stayed');
});

test('lost edits are offered until the seller has decided, even when they edit other things', async () => {
  const first = await open();
  answers['builder.save'] = never;
  first.editBuilderForm({ title: 'lost' });
  // Ending sends a last save, which gets no answer here, so the edit survives only in
  // `localStorage`.
  first.end();
  await pass();
  answers = {};
  const second = await open();
  second.editBuilderForm({ brand: 'newer' });
  await pass(500);
  const third = await open();
  await third.restoreLostEdits();
  await pass(500);
  assert.deepEqual(stored.a?.form, { title: 'lost', brand: 'newer' });
  assert.equal((await open()).state().lostEdits, null);
});

test('lost edits are restored value by value, and replace newer changes only when the seller agrees', async () => {
  const sku = (id: string, price: number, stock = 1) => ({ ...emptySku(id), price, stock });
  const attributes = (value: string) => [{ name: '材质', value }];
  add('a', { skus: [sku('1', 10), sku('2', 20), sku('3', 30)], attributes: attributes('棉') });
  const first = await open();
  answers['builder.save'] = never;
  // The seller has changed a price, taken a row out and added another.
  first.editBuilderForm({ skus: [sku('1', 11), sku('3', 30), sku('4', 40)] });
  first.end();
  await pass();
  answers = {};
  const second = await open();
  // Compared with the form that the lost edits started from, this changes the stock of row 1 and
  // the price of row 3 and adds row 5. None of these values was touched by the lost edits, so
  // restoring needs no question.
  second.editBuilderForm({ skus: [sku('1', 10, 5), sku('2', 20), sku('3', 33), sku('5', 50)] });
  await pass(500);

  const third = await open();
  await third.restoreLostEdits();
  assert.equal(questions.length, 0);
  // Row 1 has the lost price 11 and the newer stock 5, row 2 is taken out again, row 3 keeps the
  // newer 33, and the lost row 4 follows after the newer row 5.
  const restored = [sku('1', 11, 5), sku('3', 33), sku('5', 50), sku('4', 40)];
  assert.deepEqual(third.state().draft?.form.skus, restored);
  await pass(500);

  answers['builder.save'] = never;
  third.editBuilderForm({ skus: [sku('1', 12, 5), ...restored.slice(1)], attributes: attributes('麻') });
  third.end();
  await pass();
  answers = {};
  const fourth = await open();
  fourth.editBuilderForm({ attributes: attributes('丝') });
  await pass(500);
  const fifth = await open();
  // The loop assigns the shared `agreed`, which `ask` reads. A refusal restores nothing, not even
  // the price 12 that no newer change opposes, and it keeps the offer, so the second round can ask
  // again.
  for (agreed of [false, true]) {
    await fifth.restoreLostEdits();
    assert.match(questions.pop()?.content ?? '', /^属性后来又改过/);
    const { skus, attributes } = fifth.state().draft?.form ?? {};
    assert.deepEqual([skus?.[0]?.price, attributes?.[0]?.value], agreed ? [12, '麻'] : [11, '丝']);
  }
});

test('a draft that was created or deleted elsewhere is shown as it is now, and the seller can go on', async () => {
  const editor = await open();
  answers['builder.save'] = () => {
    // The draft is created elsewhere just before the save arrives. Such a draft can't be edited
    // any more, so the page reports the loss once in `error` and leaves no failed save to repeat.
    stored.a = { ...(stored.a as Draft), state: 'created', phase: 'created' };
    return fail(DRAFT_LOCKED);
  };
  editor.editBuilderForm({ title: 'late' });
  await pass(500);
  assert.equal(editor.state().draft?.state, 'created');
  assert.match(editor.state().error, /没有保存/);
  assert.equal(editor.state().saveFailure, '');

  answers = {};
  await editor.openDraft('b');
  delete stored.b;
  // The task does nothing and there are no edits, so the deletion has to come to light through
  // what the editor does around a task.
  await editor.runBuilderAction(() => {}, '保存填写内容');
  await pass();
  assert.equal(editor.state().saveFailure, DRAFT_GONE);
  editor.editBuilderForm({ title: 'rescued' });
  await editor.saveAsNew();
  await pass(500);
  assert.equal(stored.new?.form.title, 'rescued');
});

test('an action that fails because of an old revision reads the draft again', async () => {
  const editor = await open();
  stored.a = { ...(stored.a as Draft), revision: 2, form: { title: 'theirs' } };
  // The editor reads the newer draft but doesn't repeat the action, as the seller hasn't seen the
  // new content yet.
  await editor.runBuilderAction(() => fail(REVISION_CONFLICT));
  assert.match(editor.state().error, /请再试一次/);
  assert.equal(title(editor), 'theirs');
});

test('the seller approves every warning once, as long as the draft stays the same', async () => {
  const editor = await open();
  const title = {
    field_label: '标题',
    affected_field: '标题',
    reason: '与别的店铺相同',
    suggestion: '',
  };
  const review = { store_name: '一店', blocking_items: [], warnings: [title] };
  const store_reviews = [review, { ...review, store_name: '二店', warnings: [] }];
  const check = async () => {
    questions = [];
    const { requires_confirmation } = await editor.checkWithApproval({ ofEveryWarning: true });
    return [requires_confirmation, questions.length];
  };
  // The check itself demands no confirmation. The question comes solely from the warnings in the
  // store reviews, which `ofEveryWarning` includes.
  answers['builder.check'] = () => ({ ...CHECK, store_reviews });
  agreed = false;
  assert.deepEqual(await check(), [true, 1]);
  assert.match(questions[0]?.content ?? '', /^一店 · 标题：与别的店铺相同\n/);
  agreed = true;
  assert.deepEqual(await check(), [false, 1]);
  // The approval is remembered for the unchanged draft, so the same warnings raise no question.
  // After the edit below they do again.
  assert.deepEqual(await check(), [false, 0]);
  editor.editBuilderForm({ title: 'new' });
  await pass(500);
  assert.deepEqual(await check(), [false, 1]);
});

test('a check that runs while the seller types changes nothing that they have typed', async () => {
  const editor = await open();
  const slow = Promise.withResolvers<DraftCheck>();
  answers['builder.check'] = () => slow.promise;
  const check = editor.checkQuietly();
  editor.editBuilderForm({ title: 'typed' });
  slow.resolve(CHECK);
  await check;
  assert.equal(title(editor), 'typed');
  // The result belongs to the form from before the typing, so it must not count as valid for the
  // new one.
  assert.equal(editor.state().checkCurrent, false);
  await pass(500);
  assert.equal(stored.a?.form.title, 'typed');
});

test('leaving saves the last edits, and needs no save when there are none', async () => {
  const editor = await open();
  assert.equal(await editor.mayLeave(), true);
  assert.deepEqual(sent, []);
  editor.editBuilderForm({ title: 'last' });
  editor.end();
  // No time passes here: the last save goes out at once and doesn't wait for the half second.
  await pass();
  assert.equal(stored.a?.form.title, 'last');
  assert.equal((await open()).state().lostEdits, null);
});

test('a deleted draft leaves nothing behind, even when its save has no answer', async () => {
  const editor = await open();
  answers['builder.save'] = never;
  editor.editBuilderForm({ title: 'new' });
  await pass(500);
  await editor.deleteDraft();
  assert.equal(editor.state().draft, null);
  assert.equal(localStorage.getItem('builder.selected'), null);
  // The save from before the deletion reaches its limit only now. It must neither report a failure
  // nor write the edits to `localStorage` again.
  await pass(30_000);
  assert.equal(editor.state().saveFailure, '');
  assert.equal(localStorage.length, 0);

  const unanswered = await open('b');
  answers['builder.delete'] = ({ id }: { id: string }) => {
    delete stored[id];
    return never();
  };
  void unanswered.deleteDraft();
  await pass();
  // The deletion was carried out but not answered. After the limit the editor has to look whether
  // the draft still exists, and finding it gone counts as success.
  await pass(30_000);
  const { draft, error, saveFailure } = unanswered.state();
  assert.deepEqual([draft, error, saveFailure], [null, '', '']);
});

test('without Feishu or the remembered draft, the page says so and the rest works', async () => {
  answers['stores.list'] = () => fail(`${SETUP_REQUIRED_PHRASE}（stores）`);
  const editor = await open();
  assert.equal(editor.state().storesFailure, SETUP_REQUIRED_PHRASE);
  assert.equal(title(editor), 'old');
  answers = {};
  const gone = await open('gone');
  assert.equal(gone.state().error, DRAFT_GONE);
  assert.equal(gone.state().draft, null);
  await gone.createDraft('empty');
  assert.equal(gone.state().draft?.id, 'new');
  assert.equal(localStorage.getItem('builder.selected'), 'new');
});

test('a draft that cannot be read is not forgotten, and a late answer never replaces what the seller has opened', async () => {
  answers['builder.get'] = () => fail('database is locked');
  const editor = await open();
  // Unlike a draft that is gone, one that can't be read at the moment stays selected, so that it
  // can be opened again later.
  assert.equal(editor.state().opening?.id, 'a');
  assert.notEqual(editor.state().opening?.failure, '');
  assert.equal(localStorage.getItem('builder.selected'), 'a');
  answers = {};
  await editor.openDraft('a');
  assert.equal(title(editor), 'old');
  assert.equal(editor.state().opening, null);

  const slow = Promise.withResolvers<Draft>();
  answers['builder.get'] = () => slow.promise;
  const again = createDraftEditor(ask);
  // Not awaited, because `start` waits for the slow reading. By the time its answer arrives the
  // seller has another draft open, and the answer must be dropped.
  void again.start();
  await pass();
  await again.createDraft('empty');
  slow.resolve(stored.a as Draft);
  await pass();
  assert.equal(again.state().draft?.id, 'new');
});

test('a list that cannot be read again keeps what it had', async () => {
  const editor = await open();
  for (const command of ['builder.list', 'stores.list', 'stores.sync'])
    answers[command] = () => fail('数据库正忙');
  await editor.refreshRecords();
  await editor.refreshStores();
  const { records, recordsFailure, stores, storesFailure } = editor.state();
  assert.deepEqual([records?.length, recordsFailure], [2, '数据库正忙']);
  assert.deepEqual([stores?.length, storesFailure], [1, '数据库正忙']);

  answers['builder.list'] = never;
  // This reading is overtaken by the next one. When it reaches its limit, its failure must not
  // cover the newer success.
  void editor.refreshRecords();
  answers = {};
  await editor.refreshRecords();
  await pass(30_000);
  assert.equal(editor.state().recordsFailure, '');
});

test('a new draft begins with the stores of the last published product, also when its creation had no answer', async () => {
  // Noon in local time gives the same calendar day in whatever time zone the test runs.
  mock.timers.setTime(new Date(2027, 0, 5, 12).getTime());
  const published = (id: string, day: string, published_in: string[]) => ({
    id,
    title: id,
    state: 'ready',
    publication: { phase: 'success', published_in, published_at: `${day}T09:00:00` },
  });
  answers['builder.list'] = () => [
    published('older', '2027-01-03', ['ST02']),
    published('last', '2027-01-04', ['ST01', 'ST03', 'gone']),
    ...Object.keys(stored).map(id => ({ id, title: id, state: 'editing' })),
  ];
  answers['stores.list'] = () =>
    ['ST01', 'ST02', 'ST03'].map(code => ({
      record_id: code,
      店铺编号: code,
      是否启用: code === 'ST03' ? '否' : '是',
    }));
  const editor = await open();
  const target = () => {
    const { store_ids, publish_date } = editor.state().draft?.form ?? {};
    return [editor.state().draft?.id, store_ids, publish_date];
  };
  await editor.createDraft('empty');
  // The publication of 4 January wins over that of the 3rd, though it is listed later. Of its
  // three stores only ST01 remains: ST03 is disabled, and `gone` is not in the list of stores.
  assert.deepEqual(target(), ['new', ['ST01'], '2027-01-05']);

  answers['builder.create'] = () => {
    add('lost', {});
    return never();
  };
  const creation = editor.createDraft('empty');
  await pass(30_000);
  await creation;
  // The creation had no answer, but the list now has a draft that wasn't there before. The editor
  // opens it and gives it the usual stores, as if the answer had come.
  assert.deepEqual([editor.state().error, ...target()], ['', 'lost', ['ST01'], '2027-01-05']);

  // What the seller has decided stays.
  editor.editBuilderForm({ store_ids: [], store_id: '' });
  await pass(500);
  await editor.openDraft('a');
  await editor.openDraft('lost');
  // An empty choice of stores is a decision too, so opening the draft again must not fill in the
  // usual ones.
  assert.deepEqual(target(), ['lost', [], '2027-01-05']);

  answers['builder.create'] = () => fail(SIDECAR_ENDED);
  await editor.createDraft('empty');
  // Here no draft was created, so the failure is shown and the draft that was open stays.
  assert.deepEqual([editor.state().error, editor.state().draft?.id], [SIDECAR_ENDED, 'lost']);
});
