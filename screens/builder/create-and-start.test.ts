/*
 * Runs the steps of createListing with a real draft editor against a faked listingApp.invoke. The
 * tests compare the commands that were sent, the keys left in the storage and the message on the
 * page. The variable draft plays the copy that the service holds: the fakes read and replace it,
 * while the editor keeps what it last received. A test calls open() for a new editor and listing,
 * and puts its own replies into answers, which go before those in usual.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { Draft, DraftCheck, DraftState } from '../../contract/listings/drafts.ts';
import { testDraft } from '../../contract/listings/test-draft.ts';
import { REVISION_CONFLICT } from '../../contract/recognized-messages.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import type { Question } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { createListing, type Listing } from './create-and-start.ts';
import { createDraftEditor, type DraftEditor } from './draft-editor/index.ts';
import { listingImages } from './image-tool/index.ts';
import { UNAPPLIED_PRICE } from './unapplied-price.ts';

const PASSED = { ok: true, requires_confirmation: false, errors: [], warnings: [] } as unknown as DraftCheck;
/**
 * Not ok, yet without errors: the seller may still confirm it.
 */
const WARNED: DraftCheck = { ...PASSED, ok: false, requires_confirmation: true, warnings: ['A 2元'] };

let draft: Draft;
let sent: string[] = [];
let answers: Record<string, (payload: Draft) => unknown>;
let agreed: boolean;
let asked: string;
let whileAsked: (() => void) | undefined;
let editor: DraftEditor;
let listing: Listing;

/**
 * Does to the service's copy what a finished step would do. The product id given here is the one
 * that later has to appear in selected-task-keys.
 */
function moveTo(state: DraftState): Draft {
  draft = { ...draft, state, phase: state, steps: { product: { id: 'rec1' } } };
  return draft;
}

/**
 * The replies are functions because draft is replaced by a new object again and again; a stored
 * value would be that of an earlier moment.
 */
const usual: typeof answers = {
  'builder.list': () => [{ id: 'a', title: 'T', state: draft.state }],
  'stores.list': () => [],
  'sop.list': () => [],
  'builder.get': () => draft,
  'builder.check': () => PASSED,
  'builder.commit': () => moveTo('created'),
  'builder.authorize': () => moveTo('ready'),
};

/**
 * The command is noted before it is answered, so a failing one is listed too. An answer that
 * throws becomes a rejected promise, and a command without an answer gives undefined.
 */
async function invoke(type: string, payload: Draft) {
  sent.push(type.replace('builder.', ''));
  return (answers[type] ?? usual[type])?.(payload);
}
Object.assign(window, { listingApp: { invoke } });

const ask = async ({ content }: Question) => {
  asked = content;
  // Runs before the reply, so a test can change the draft while the question is still open.
  whileAsked?.();
  return agreed;
};

const navigate: Navigate = async to => {
  // Goes into the same list as the commands, so the tests also see that the page is opened after
  // them.
  sent.push(`→ ${to}`);
  return true;
};

beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
  answers = {};
  agreed = true;
  whileAsked = undefined;
});

async function open(state: DraftState): Promise<void> {
  const form = { title: 'T', publish_date: '2026-08-01', store_ids: ['s1', 's2'] };
  draft = testDraft({ id: 'a', form });
  // moveTo would give the draft a product, which one that is still being edited must not have.
  if (state !== 'editing') moveTo(state);
  // This key is there from the start, so handedOver() returns "builder.selected" even when no step
  // has handed anything over.
  localStorage.setItem('builder.selected', 'a');
  editor = createDraftEditor(ask);
  listing = createListing({ editor, ask, navigate });
  await editor.start();
  // Drops what the start itself has sent, so that steps() begins with the action under test.
  sent = [];
}

/** What was sent, without the lists. */
const steps = () => sent.filter(command => !command.endsWith('list')).join(' ');
/**
 * Joins the keys of both storages in sorted order, so the order in which they were written doesn't
 * matter. The expected strings have to be sorted too.
 */
const handedOver = () => [...Object.keys(sessionStorage), ...Object.keys(localStorage)].sort().join(' ');

const SELECTION = 'builder.selected builder.targets builder.taskdate';

test('a draft in any state gets all steps that it still needs', async () => {
  // An unfinished creation goes through the check and the commit again. A created product needs
  // only the authorization, and a ready one is just read again before the tasks open.
  const cases: [state: DraftState, steps: string][] = [
    ['editing', 'check get commit get authorize → tasks'],
    ['syncing', 'check get commit get authorize → tasks'],
    ['created', 'get authorize → tasks'],
    ['ready', 'get → tasks'],
  ];
  for (const [state, expected] of cases) {
    sessionStorage.clear();
    await open(state);
    await listing.createAndStart();
    assert.equal(steps(), expected);
    assert.equal(handedOver(), `${SELECTION} publish.handoff selected-task-keys`);
    assert.equal(sessionStorage.getItem('builder.taskdate'), '2026-08-01');
    assert.equal(sessionStorage.getItem('builder.targets'), '["s1","s2"]');
    assert.equal(localStorage.getItem('selected-task-keys'), '["rec1"]');
  }
});

test('a draft that follows an adopted plan is published from the page of its plan alone', async () => {
  // The builder_id ties the plan to the open draft. The command sop.list is missing from the
  // expected steps because steps() leaves out names that end with "list".
  answers['sop.list'] = () => [{ id: 'p', builder_id: 'a' }];
  answers['sop.get'] = () => ({ id: 'p' });
  await open('editing');
  for (const step of [listing.createAndStart, listing.createTask]) {
    sent = [];
    await step();
    assert.equal(steps(), 'sop.get → builder');
  }
  // If the plans can't be read, it is unknown whether the draft follows one, so nothing is
  // created. A plan of another draft, as below, doesn't hold it back.
  answers['sop.list'] = () => Promise.reject(new Error('读不了'));
  await listing.createAndStart();
  assert.doesNotMatch(steps(), /commit/);
  answers['sop.list'] = () => [{ id: 'p', builder_id: 'b' }];
  await listing.createAndStart();
  assert.match(steps(), /commit/);
});

test('a typed price for all SKUs has to be applied before anything is created', async () => {
  await open('editing');
  const price = document.body.appendChild(document.createElement('input'));
  // The mark is on an element of the document and not in the draft. Hence taking the field out of
  // the page is enough to lift the block.
  price.setAttribute(UNAPPLIED_PRICE, 'true');
  await listing.createAndStart();
  // Not even the check is sent; the seller is led to the field instead.
  assert.equal(steps(), '');
  assert.equal(document.activeElement, price);
  price.remove();
  await listing.createAndStart();
  assert.match(steps(), /commit/);
});

test('a store gets a second product with the same title only when the seller agrees', async () => {
  answers['stores.list'] = () => [{ record_id: 's2', fields: { 店铺编号: 'STORE02', 是否启用: '是' } }];
  // The publication names the store by its number STORE02, the draft by the record id s2, and the
  // record above connects the two. The title "T " of the other listing counts as the same in spite
  // of its space.
  const publication = { phase: 'success', published_in: ['STORE02'], published_at: '' };
  answers['builder.list'] = () => [
    { id: 'a', title: 'T', state: draft.state },
    { id: 'b', title: 'T ', state: 'ready', publication },
  ];
  await open('editing');
  agreed = false;
  await listing.createAndStart();
  assert.equal(steps(), 'check get');
  agreed = true;
  await listing.createAndStart();
  assert.match(steps(), /commit/);

  // The other one may have been published after this was created.
  await open('ready');
  agreed = false;
  await listing.createAndStart();
  // A ready listing is asked about before its first command, so a refusal leaves nothing sent, not
  // even the reading of the draft.
  assert.equal(steps(), '');
});

test('a price below the cost reaches a store only when the seller agrees', async () => {
  answers['stores.list'] = () => [{ record_id: 's2', fields: { 店铺编号: 'STORE02', 是否启用: '是' } }];
  await open('editing');
  // Cost and shipping make 9 + 3 = 12. The usual price of 20 is above that, and the 11.90 of store
  // s2 is below, so the question has to name that store alone.
  const sku = { ...emptySku('k'), value1: '红', price: 20, cost: 9, shipping_fee: 3 };
  draft = { ...draft, form: { ...draft.form, skus: [sku], store_overrides: { s2: { k: { price: 11.9 } } } } };
  // The editor has read the draft without SKUs in open(), so it has to be given the new one.
  editor.acceptBuilderItem(draft);
  agreed = false;
  await listing.createAndStart();
  assert.match(asked, /“红”在 ST02 卖 11.90 元/);
  assert.doesNotMatch(steps(), /commit/);
  agreed = true;
  await listing.createAndStart();
  assert.match(steps(), /commit/);
});

test('a listing whose new image is still to come is created only when the seller agrees', async () => {
  await open('editing');
  // Stays unresolved until the end of the test, so the image counts as still to come. The call of
  // make returns nevertheless.
  const image = Promise.withResolvers<Draft>();
  answers['builder.ai_image'] = () => image.promise;
  await listingImages.make(draft, editor.runBuilderAction);
  agreed = false;
  await listing.createAndStart();
  assert.equal(steps(), 'ai_image check get');
  agreed = true;
  await listing.createAndStart();
  assert.match(steps(), /commit/);

  // With the image there, no question is left to refuse: the commit goes through although agreed
  // is false. It also keeps the unfinished image out of the tests that follow, since they share
  // listingImages.
  image.resolve(draft);
  await image.promise;
  await open('editing');
  agreed = false;
  await listing.createAndStart();
  assert.match(steps(), /commit/);
});

test('what others have changed at the last moment is shown before anything is created with it', async () => {
  const CHANGED = /刚刚在别处有改动，已读取最新内容，请核对后再试/;
  await open('editing');
  answers['builder.save'] = ({ revision, form }) => {
    // Like the service, takes a save only for the revision that it holds, and then counts up by
    // one.
    if (revision !== draft.revision) throw new Error(REVISION_CONFLICT);
    draft = { ...draft, revision: revision + 1, form };
    return draft;
  };
  // The change made elsewhere: the editor still has the earlier revision, so its save of the typed
  // title is refused at first.
  draft = { ...draft, revision: 2, form: { ...draft.form, publish_date: '2026-09-09' } };
  editor.editBuilderForm({ title: 'typed' });
  await listing.createAndStart();
  assert.match(editor.state().message?.text ?? '', CHANGED);
  assert.equal(editor.state().draft?.form.publish_date, '2026-09-09');
  // Both changes survive: the typed title is saved on top of the new date. Still, the first try
  // ends here, and only the second one, after the seller could see the date, creates the product.
  assert.equal(draft.form.title, 'typed');
  assert.doesNotMatch(steps(), /commit/);
  await listing.createAndStart();
  assert.match(steps(), /commit/);

  // Or while the seller decides whether to wait for an image.
  await open('editing');
  const image = Promise.withResolvers<Draft>();
  answers['builder.ai_image'] = () => image.promise;
  await listingImages.make(draft, editor.runBuilderAction);
  whileAsked = () => {
    // The revision moves on while the question is open, after the draft was checked and read.
    // Agreeing to the question must not be enough to create it.
    draft = { ...draft, revision: 2 };
  };
  await listing.createAndStart();
  assert.match(editor.state().message?.text ?? '', CHANGED);
  assert.doesNotMatch(steps(), /commit/);
  image.resolve(draft);
  await image.promise;
});

test('when a step fails, nothing is handed over and the page says why', async () => {
  // Each case replaces the answer to one command. The expected steps end with another get where
  // the draft is read again after a failure.
  const cases: [type: string, answer: () => unknown, steps: string, told: RegExp][] = [
    ['builder.check', () => WARNED, 'check get', /^已返回修改/],
    [
      'builder.check',
      () => ({ ...PASSED, ok: false, errors: ['缺主图'] }),
      'check get',
      /^填写检查失败：缺主图/,
    ],
    [
      'builder.check',
      () => {
        // The check passes, but the draft that is read after it has a newer revision than the one
        // that was checked.
        draft = { ...draft, revision: 2 };
        return PASSED;
      },
      'check get get',
      /失败：资料在检查期间有改动/,
    ],
    [
      'builder.commit',
      () => Promise.reject(new Error('方案未采用')),
      'check get commit get',
      /失败：方案未采用$/,
    ],
    [
      'builder.commit',
      () => Promise.reject(new Error('助手服务退出(代码 3)')),
      'check get commit get',
      /^结果未知：.*不会重复创建/,
    ],
    [
      'builder.commit',
      () => {
        // The product was created before the service broke off. The draft that is read again shows
        // this, so no failure is reported.
        moveTo('created');
        return Promise.reject(new Error('助手服务退出(代码 3)'));
      },
      'check get commit get',
      // The state of the draft says it.
      /^$/,
    ],
    ['builder.commit', () => moveTo('syncing'), 'check get commit get get', /失败：商品记录还没有创建完成/],
    ['builder.authorize', () => draft, 'check get commit get authorize get', /失败：商品还没有加入上架列表/],
    [
      'builder.authorize',
      () => ({ ...moveTo('ready'), form: { ...draft.form, store_ids: ['s1', ''] } }),
      'check get commit get authorize get',
      /失败：商品缺少发布日期或店铺，不能开始上架$/,
    ],
  ];
  // Needed for the case with warnings, where the refusal leads back to editing. The others get as
  // far as they do without a question.
  agreed = false;
  for (const [type, answer, expected, told] of cases) {
    await open('editing');
    answers = { [type]: answer };
    await listing.createAndStart();
    assert.equal(steps(), expected);
    assert.match(editor.state().message?.text ?? '', told);
    // Even after a failure, the editor must show the state that the service has.
    assert.equal(editor.state().draft?.state, draft.state);
    assert.equal(handedOver(), 'builder.selected');
    answers = {};
  }
});

test('after the page was left, nothing is written and no other page opened', async () => {
  await open('created');
  answers['builder.authorize'] = () => {
    // The page is left while the command is under way. Its answer still arrives, but must lead to
    // no handover and no navigation.
    editor.end();
    return moveTo('ready');
  };
  await listing.createAndStart();
  assert.equal(steps(), 'get authorize');
  assert.equal(handedOver(), 'builder.selected');

  await open('editing');
  answers = {
    'builder.commit'() {
      // The product is created all the same, and the draft is read once more, but the
      // authorization no longer follows.
      editor.end();
      moveTo('created');
    },
  };
  await listing.createAndStart();
  assert.equal(steps(), 'check get commit get');
});

test('the seller can take each step alone, and none of them starts the tasks', async () => {
  await open('editing');
  await listing.createTask();
  assert.equal(steps(), 'check get commit get');
  assert.equal(editor.state().draft?.state, 'created');
  assert.equal(handedOver(), 'builder.selected');

  sent = [];
  agreed = false;
  await listing.joinList();
  // Taken alone, this step asks first, and a refusal sends nothing.
  assert.equal(steps(), '');
  agreed = true;
  await listing.joinList();
  assert.equal(steps(), 'authorize');
  // The key publish.handoff is missing, unlike after createAndStart: the product is selected for
  // the tasks page, but nothing is to start there.
  assert.equal(handedOver(), `${SELECTION} selected-task-keys`);

  sent = [];
  await listing.openTasks();
  // Opening the tasks brings them up to date first and leaves the stored keys as they were.
  assert.equal(steps(), 'tasks.sync → tasks');
  assert.equal(handedOver(), `${SELECTION} selected-task-keys`);
});
