/*
 * Runs an open product against a small host kept in memory. The product's calls reach `invoke`,
 * which notes all but the reads in `sent` and answers from `answers` or else from `usual`;
 * `stored` is what the host holds. A test makes edits, lets the promises run with `settle`, and
 * compares what is shown, sent and stored. Timers are mocked, so waiting times pass only through
 * `tick`. The shared variables are set anew before each test.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import type { JobView } from '../../../contract/products/listing-jobs.ts';
import { REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { runTrackedAction } from '../../kit/actions/index.ts';
import { dropOpenText, noteOpenText } from '../../kit/unsaved-texts.ts';
import { closedReason } from '../sections/closed-reason.ts';
import { createOpenProduct, type OpenProduct } from './index.ts';
import { openedProducts, openProduct } from './open-products.ts';
import { untilLeft } from './until-left.ts';

/**
 * A parameter of type `never` lets handlers with different payload types stand in one record.
 */
type Answer = (payload: never) => unknown;

/** The product as its host keeps it. */
let stored: JobView & { form: DraftForm; revision: number };
/** What was sent, in its order. */
let sent: string[];
/** Answers that differ from the host's usual ones. */
let answers: Record<string, Answer>;
/**
 * The reply to the question that `open` hands to the product; `questions` counts how often it was
 * asked.
 */
let agreed: boolean;
let questions: number;

/**
 * A type that is neither here nor in `answers` is answered with undefined.
 */
const usual: Record<string, Answer> = {
  'sop.get': () => stored,
  'sop.preparation_save': ({
    revision,
    data,
    form,
  }: {
    revision: number;
    data: object;
    form?: DraftForm;
  }) => {
    // A save based on an older revision is refused, so a test can have one by calling `change`
    // after the product was read.
    if (revision !== stored.revision) throw new Error(REVISION_CONFLICT);
    // Fields are replaced whole: a form sent with `skus` replaces the entire list, including rows
    // that somebody else has changed.
    change({ ...stored.form, ...form }, data);
    return stored;
  },
};

/** Somebody has changed the product. */
function change(form: DraftForm, data: object = {}): void {
  const { revision, preparation } = stored;
  // A new object is made instead of changing the old one, and both revisions rise, even when the
  // content stays the same.
  stored = {
    ...stored,
    form,
    revision: revision + 1,
    preparation: { ...preparation, ...data, revision: (preparation?.revision ?? 0) + 1 },
  };
}

async function invoke(type: string, payload: object) {
  // Payload and answer are both copied, so that product and host never share an object and can't
  // change each other's data unnoticed.
  const copy = structuredClone(payload) as { form?: DraftForm; data?: { name?: string } };
  // A save with the title “new” and the name “jar” is noted as “save new jar”. Absent parts join
  // as empty strings, and those at the end are trimmed.
  if (type !== 'sop.get')
    sent.push([type.replace('sop.preparation_', ''), copy.form?.title, copy.data?.name].join(' ').trim());
  // The answer is awaited first, since a promise can't be cloned.
  return structuredClone(await (answers[type] ?? usual[type])?.(copy as never));
}
Object.assign(window, { listingApp: { invoke } });

async function open(): Promise<OpenProduct> {
  const product = createOpenProduct('p', async () => {
    questions += 1;
    return agreed;
  });
  await product.read();
  return product;
}

/** Waits until all that follows is done. */
async function settle(): Promise<void> {
  // Waiting with `setTimeout` would hang here, as it is mocked. Sixty turns let chains of promises
  // finish; a longer chain would need more.
  for (let turn = 0; turn < 60; turn++) await Promise.resolve();
}

const sku = (id: string, price: number) => ({
  id,
  code: '',
  value1: id,
  value2: '',
  price,
  stock: 1,
  image: '',
});
/**
 * Gives a function of the form, so the price is put into whichever rows are current when the edit
 * is applied.
 */
const priced = (id: string, price: number) => (form: DraftForm) => ({
  skus: form.skus?.map(row => (row.id === id ? { ...row, price } : row)),
});
const prices = (form?: DraftForm | null) => form?.skus?.map(({ price }) => price);
const shown = (product: OpenProduct) => product.state().job;

beforeEach(() => {
  // Enabling timers that are still mocked throws, so the last test's are reset first.
  mock.timers.reset();
  mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  stored = {
    id: 'p',
    builder_id: 'draft',
    state: 'editing',
    form: { title: 'old', skus: [sku('a', 1), sku('b', 2)] },
    revision: 1,
    preparation: { revision: 1, name: 'box' },
  } as never;
  sent = [];
  answers = {};
  agreed = false;
  questions = 0;
});

test('edits are shown at once, and saved one after the other', async () => {
  const product = await open();
  const first = Promise.withResolvers<void>();
  answers['sop.preparation_save'] = async payload => {
    // The answer removes itself before it waits, so that only the first save is held up.
    delete answers['sop.preparation_save'];
    await first.promise;
    return usual['sop.preparation_save']?.(payload);
  };
  product.editForm({ title: 'new' });
  await settle();
  // The first save is still under way. Both edits are shown at once, but wait and then go out
  // together in the second save.
  product.editForm(priced('a', 5));
  product.editData({ name: 'jar' });
  await settle();
  assert.deepEqual(sent, ['save new']);
  assert.deepEqual([shown(product)?.form.title, prices(shown(product)?.form)], ['new', [5, 2]]);
  first.resolve();
  await settle();
  assert.deepEqual(sent, ['save new', 'save new jar']);
  assert.deepEqual(
    [stored.form.title, prices(stored.form), stored.preparation?.name],
    ['new', [5, 2], 'jar'],
  );
  assert.equal(product.hasUnsavedEdits(), false);
});

test('what somebody else has changed meanwhile stays, and so does an edit whose answer was lost', async () => {
  const product = await open();
  // The host is now at revision 2, while the product has read revision 1. The save has to keep the
  // other price of 9 and still bring in the 5.
  change({ ...stored.form, ...priced('b', 9)(stored.form) });
  product.editForm(priced('a', 5));
  await settle();
  assert.deepEqual(prices(stored.form), [5, 9]);

  // The host stores the edit, but its answer never comes.
  answers['sop.preparation_save'] = payload => {
    usual['sop.preparation_save']?.(payload);
    delete answers['sop.preparation_save'];
    return new Promise(() => {});
  };
  // This edit appends a row. Were it applied again to a form that already has it, the prices would
  // end in 3, 3.
  product.editForm(({ skus = [] }) => ({ skus: [...skus, sku('c', 3)] }));
  await settle();
  // Lets the wait for the lost answer run out. What the host holds then shows that the edit was
  // stored.
  mock.timers.tick(30_000);
  await settle();
  assert.deepEqual(prices(shown(product)?.form), [5, 9, 3]);
  assert.deepEqual([product.state().saveFailure, product.hasUnsavedEdits()], ['', false]);
});

test('edits that were stored without an answer are saved after all, and can be taken back meanwhile', async () => {
  const product = await open();
  const late = Promise.withResolvers<void>();
  answers['sop.preparation_save'] = async payload => {
    delete answers['sop.preparation_save'];
    const answer = structuredClone(usual['sop.preparation_save']?.(payload));
    await late.promise;
    return answer;
  };
  product.editForm({ title: 'new' });
  await settle();
  // The host already has “new”, though the product hasn't had the answer. The title equals the one
  // last read, yet it must still be sent, or “new” would remain.
  product.editForm({ title: 'old' });
  await product.read();
  late.resolve();
  await settle();
  assert.deepEqual([shown(product)?.form.title, stored.form.title], ['old', 'old']);

  async function saveWithoutAnswer(title: string): Promise<void> {
    const never = () => new Promise(() => {});
    answers['sop.preparation_save'] = payload => {
      usual['sop.preparation_save']?.(payload);
      return never();
    };
    answers['sop.get'] = never;
    product.editForm({ title });
    // First the save runs out of time, then the read that follows it. `settle` comes before each
    // tick because the timer must have been started by then.
    for (const _ of ['save', 'read']) {
      await settle();
      mock.timers.tick(30_000);
    }
    await settle();
    answers = {};
    assert.match(product.state().saveFailure, /再保存一次/);
  }
  await saveWithoutAnswer('newer');
  // The read shows the title that was stored without an answer, so neither a failure nor an
  // unsaved edit is left.
  await product.read();
  assert.deepEqual([product.state().saveFailure, product.hasUnsavedEdits()], ['', false]);
  await saveWithoutAnswer('wrong');
  // “newer” is the title last read, but the host holds “wrong” by now. The title has to go out
  // along with the description.
  product.editForm({ title: 'newer', description: 'more' });
  await settle();
  assert.deepEqual([stored.form.title, stored.form.description], ['newer', 'more']);
});

test('a read that began before an answer never replaces it', async () => {
  const product = await open();
  const slow = Promise.withResolvers<unknown>();
  // The state at revision 1, delivered only after the save has brought revision 2.
  const before = structuredClone(stored);
  answers['sop.get'] = () => slow.promise;
  const reading = product.read();
  product.editForm({ title: 'new' });
  await settle();
  slow.resolve(before);
  await reading;
  assert.equal(shown(product)?.form.title, 'new');
  assert.equal(shown(product)?.revision, 2);
});

test('a refused save keeps the edits, and they can be saved again or dropped', async () => {
  const product = await open();
  answers['sop.preparation_save'] = () => Promise.reject(new Error('磁盘空间不足'));
  product.editForm({ title: 'new' });
  await settle();
  assert.equal(product.state().saveFailure, '磁盘空间不足');
  // `agreed` is false, so the seller is asked once and stays.
  assert.equal(await product.mayLeave(), false);
  assert.equal(questions, 1);
  // An action would work on something else than the seller sees.
  const place = 'check';
  assert.equal(await product.act('sop.preparation_sku_confirm', {}, { place }), undefined);
  assert.deepEqual(product.state().outcomes[place], { kind: 'error', text: '磁盘空间不足' });
  answers = {};
  // No new input is needed: the kept edits are sent again now that the host accepts them.
  await product.saveEdits();
  assert.equal(stored.form.title, 'new');
});

test('long work saves the edits first, locks the product, and can be stopped or left', async () => {
  const product = await open();
  const plan = Promise.withResolvers<unknown>();
  answers['sop.preparation_plan_generate'] = () => plan.promise;
  // The host says that it has stopped, but the answer to the plan stays open.
  answers['agent.records'] = () => ({ stopped: true });
  product.editForm({ title: 'new' });
  const work = product.act('sop.preparation_plan_generate', {}, { place: 'plan', work: '正在生成' });
  let isButtonFree = false;
  // `untilLeft` has to end once the work is left, although `work` itself is still pending.
  void untilLeft(product, () => work).then(() => {
    isButtonFree = true;
  });
  await settle();
  assert.deepEqual([sent, isButtonFree], [['save new', 'plan_generate'], false]);
  // The product is locked during the work, so this edit is dropped and “new” stays.
  product.editForm({ title: 'lost' });
  assert.deepEqual([shown(product)?.form.title, product.state().editable], ['new', false]);

  const stopping = product.stopWork();
  await settle();
  assert.equal(product.state().work?.stop, 'asked');
  // Ten seconds after the request the work still hasn't ended, so the stop counts as refused.
  mock.timers.tick(10_000);
  await stopping;
  assert.equal(product.state().work?.stop, 'refused');
  product.leaveWork();
  product.editForm({ title: 'newer' });
  await settle();
  assert.deepEqual([stored.form.title, isButtonFree], ['newer', true]);
  // The result that was paid for comes after all, but nothing else follows on it.
  change(stored.form, { operation_plan: { revision: 1 } });
  // The late answer still updates the product, but the action gives undefined, so its caller
  // doesn't go on with it.
  plan.resolve(structuredClone(stored));
  assert.equal(await work, undefined);
  await settle();
  assert.equal(shown(product)?.preparation.operation_plan?.revision, 1);
});

test('a refused text keeps long work from starting with a click, and not what begins by itself', async () => {
  const product = await open();
  // The field must be in the document to be able to take the focus.
  const field = document.body.appendChild(document.createElement('input'));
  const forget = () => dropOpenText(field);
  noteOpenText({ field, refusal: '金额有误', settle() {}, forget, hideToast() {} });
  const generate = () =>
    product.act('sop.preparation_plan_generate', {}, { place: 'plan', work: '正在生成' });
  // Started as a tracked action, the work counts as a click: nothing is sent, and the focus goes
  // to the refused field. The direct call further down is let through.
  void runTrackedAction('generate', '生成', generate);
  await settle();
  assert.deepEqual([sent, document.activeElement], [[], field]);
  void generate();
  await settle();
  assert.deepEqual(sent, ['plan_generate']);
  // Open texts are kept outside this file and aren't reset before each test, so this one is
  // removed by hand.
  forget();
  field.remove();
});

test('an action works on what the seller has seen, also when the product got another revision meanwhile', async () => {
  const product = await open();
  answers['sop.preparation_sku_confirm'] = ({ revision }: { revision: number }) => {
    if (revision !== stored.revision) throw new Error(REVISION_CONFLICT);
    return stored;
  };
  const confirm = async () =>
    (await product.act('sop.preparation_sku_confirm', {}, { place: 'a' })) !== undefined;
  // Only the revision differs, so the action goes through with the new one. After the changed
  // title below, it is given up and the seller is told that the latest content was read.
  change(stored.form);
  assert.equal(await confirm(), true);
  change({ title: 'other' });
  assert.equal(await confirm(), false);
  assert.match(product.state().outcomes.a?.text ?? '', /已读取最新内容/);
});

test('what an action saves is no longer unsaved, unless the seller has typed on', async () => {
  const product = await open();
  const answer = Promise.withResolvers<unknown>();
  answers['sop.preparation_plan_copy_skill'] = () => answer.promise;
  product.keepInput({ title: 'a', description: 'b' });
  const adoption = product.act(
    'sop.preparation_plan_copy_skill',
    { skill: 'title', value: 'a' },
    { place: 'copy.title', saves: ['title', 'description'] },
  );
  // Typed while the action is under way. Its answer settles the title, but “c” is newer than what
  // the action started with and stays unsaved.
  product.keepInput({ description: 'c' });
  answer.resolve(stored);
  await adoption;
  assert.deepEqual(product.state().unsaved, { description: 'c' });
  // With consent, leaving discards the typed text.
  agreed = true;
  assert.equal(await product.mayLeave(), true);
  assert.deepEqual([questions, product.state().unsaved], [1, {}]);
});

test('a typed text is saved as soon as a read shows it, although the answer was lost', async () => {
  const product = await open();
  // The outcome is unknown after this failure, so it becomes a warning, and the typed title is
  // kept.
  answers['sop.preparation_plan_copy_skill'] = () => Promise.reject(new Error('等待超时'));
  product.keepInput({ title: 'new' });
  await product.act(
    'sop.preparation_plan_copy_skill',
    { skill: 'title', value: 'new' },
    { place: 'copy.title', saves: ['title'], isStored: ({ form }) => form.title === 'new' },
  );
  // The host hasn't finished yet.
  assert.equal(product.state().outcomes['copy.title']?.kind, 'warning');
  assert.deepEqual(product.state().unsaved, { title: 'new' });
  // The host finishes late. The next read satisfies `isStored`, which clears both the typed text
  // and the warning.
  change({ title: 'new' });
  await product.read();
  assert.deepEqual([product.state().unsaved, product.state().outcomes], [{}, {}]);
});

test('what was typed for a product holds the window open also when another product is shown', async () => {
  // Taken from the shared set of opened products, which must go on counting this one after “q” is
  // opened.
  const product = openProduct('p');
  product.keepInput({ title: 'a' });
  openProduct('q');
  assert.equal(openedProducts.hasUnsavedEdits(), true);
  // Undefined takes the typed text back.
  product.keepInput({ title: undefined });
  assert.equal(openedProducts.hasUnsavedEdits(), false);
});

test('typed prices count, and are confirmed with the last one, unless a source table has the prices', async () => {
  // A price of 0 counts as not yet entered.
  stored = { ...stored, form: { skus: [sku('a', 0), sku('b', 0)] } };
  change(stored.form, { pricing: { mode: 'source_plus', confirmed: false, source: '', multiplier: '' } });
  const product = await open();
  // The values come in the order of the keys, so the lists below read as mode, confirmed, source
  // and multiplier.
  const pricing = () => Object.values(shown(product)?.preparation.pricing ?? {});
  // Somebody else has changed the product, so the edits are made to it again.
  change({ ...stored.form, description: 'other' });
  product.editForm({ title: 'new' });
  assert.equal(pricing()[0], 'source_plus');
  // The first typed price switches the mode to direct. It stays unconfirmed, because the other row
  // is still at 0 until the 6 is entered.
  product.editForm(priced('a', 5));
  assert.deepEqual(pricing(), ['direct', false, '手动填写', '']);
  await settle();
  product.editForm(priced('b', 6));
  await settle();
  assert.deepEqual(stored.preparation?.pricing, {
    mode: 'direct',
    confirmed: true,
    source: '手动填写',
    multiplier: '',
  });

  // Since the table's costs have changed, the seller hasn't looked at the other prices.
  const rules = [{ mode: 'source_plus' }, { mode: 'direct', confirmed: false }] as const;
  for (const [index, rule] of rules.entries()) {
    // With a `matrix` in the record, typed prices leave the pricing rule as it is.
    change(stored.form, { pricing: rule, matrix: {} });
    const sourced = await open();
    // The price differs in each round, 7 and then 8. The first round stores 7, so the same price
    // again would be no edit.
    sourced.editForm(priced('a', 7 + index));
    assert.deepEqual(shown(sourced)?.preparation.pricing, rule);
    await settle();
  }
});

test('a product whose record was created, or is being created, is closed, although its job was never run', async () => {
  type Progress = Partial<Pick<JobView, 'record_id' | 'commit_started' | 'in_work' | 'state'>>;
  const cases: [Progress, RegExp][] = [
    [{ record_id: 'rec1' }, /商品记录已经创建/],
    [{ commit_started: true, in_work: true }, /正在创建商品记录/],
    [{ state: 'bind_pending', in_work: true }, /正在创建商品记录/],
    [{ state: 'bind_pending', in_work: undefined }, /结果未知：商品记录可能已经创建/],
  ];
  for (const [progress, reason] of cases) {
    // Progress builds up from case to case: `commit_started` stays set after the second. The last
    // case therefore has to clear `in_work` expressly.
    stored = { ...stored, ...progress };
    const product = await open();
    assert.equal(product.state().editable, false);
    assert.match(closedReason(product.state()), reason);
    // A record id left in place would carry the first case's reason into the later ones.
    stored = { ...stored, record_id: undefined };
  }
});
