/*
 * Drives the set's state object without any page, against a small host held in module variables. A
 * command is recorded in sent, may change stored or be refused through onCommand, and is otherwise
 * answered with a copy of stored. The tests then compare what was sent with what the seller would
 * see in state(). They cover money and lost answers above all: nothing may be sent twice, paid
 * again unasked or overwritten by an older answer.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { OneclickSet, OneclickSlot } from '../../../../contract/images/oneclick-set.ts';
import type { RecognizedIntake } from '../../../../contract/products/photo-recognition.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { createOpenSet, type OpenSet } from './open-set.ts';

type Payload = Record<string, unknown>;

/** The set as its host keeps it. */
let stored: OneclickSet;
/** What was sent, in its order, without the reads. */
let sent: [action: string, payload: Payload][];
/** What the host does at a command beside its answer. It can also refuse it. */
let onCommand: Record<string, (payload: Payload) => unknown>;
/**
 * Titles of the questions put to the seller, in their order. The answer to them is whatever agreed
 * holds at that moment.
 */
let questions: string[];
let agreed: boolean;

/**
 * Cut from the command types, so tests name actions as run or prepare. A type without it stays
 * whole.
 */
const PREFIX = 'sop.preparation_oneclick_';

async function invoke(type: string, payload: Payload): Promise<unknown> {
  const action = type.replace(PREFIX, '');
  // Recorded before the handler runs, so a refused command counts as sent too.
  if (action !== 'status') sent.push([action, payload]);
  // Answers tell what was there when they began.
  const answer = await onCommand[action]?.(payload);
  // A handler that returns nothing leaves the usual answer, read after it has run, so its change
  // to stored is already in there. The copy keeps the code under test from sharing an object with
  // the host.
  return answer ?? { ok: true, set: structuredClone(stored) };
}
Object.assign(window, { listingApp: { invoke } });

/**
 * The id is chosen by the test and also forms the title, so slot b reads 标题b in what is sent.
 */
const slot = (id: string, more: Partial<OneclickSlot> = {}): OneclickSlot => ({
  id,
  order: 1,
  title: `标题${id}`,
  subtitle: '',
  labels: [],
  state: 'planned',
  selected: true,
  ...more,
});
const made = (id: string) => slot(id, { state: 'completed', image_path: `/${id}.png` });

/**
 * Returns a set that has already been read once. Reads aren't recorded, so sent is still empty
 * then.
 */
async function open(): Promise<OpenSet> {
  const product = {
    id: 'p',
    state: () => ({ job: { revision: 1, preparation: { revision: 2 } }, outcomes: {} }),
    saveEdits: async () => {},
    read: async () => {},
    // Commands that go through the product reach the same host and the same record as direct ones.
    async act(type: string, content: Payload) {
      await invoke(type, content);
      return {};
    },
  } as unknown as OpenProduct;
  const set = createOpenSet(
    'p',
    () => product,
    async ({ title }) => {
      // Stands for the dialog: it notes the title and answers at once.
      questions.push(title);
      return agreed;
    },
  );
  await set.read();
  return set;
}

// The host lives in module variables, so without this reset a handler or a set would leak into the
// next test.
beforeEach(() => {
  stored = { set_id: 'one', status: '等你确认', copy_confirmed: true, slots: [], missing: [] } as never;
  sent = [];
  onCommand = {};
  questions = [];
  agreed = true;
});

test('what the seller types on the images stays, whatever is answered, and is sent with the click that makes them', async () => {
  stored = { ...stored, copy_confirmed: false, slots: [slot('a'), slot('b')] };
  const set = await open();
  set.typeCopy('a', { title: ' 锁鲜 ' });
  // The host now has another title for the same slot. The read must bring the new set but leave
  // the typed text alone.
  stored = { ...stored, spent_cny: 1, slots: [slot('a', { title: '别的' }), slot('b')] };
  await set.read();
  assert.deepEqual(set.state().copy, { a: { title: ' 锁鲜 ' } });
  await set.confirmCopy();
  assert.deepEqual(
    sent.map(([action]) => action),
    ['confirm_copy', 'run'],
  );
  // Both slots are sent, not just the typed one. The typed title is trimmed only here, while the
  // state kept its spaces, and b goes with its stored title.
  assert.deepEqual(sent[0]?.[1].copy, [
    { id: 'a', title: '锁鲜', subtitle: '' },
    { id: 'b', title: '标题b', subtitle: '' },
  ]);

  // The images of another set have the same ids.
  stored = { ...stored, set_id: 'two' };
  await set.read();
  assert.deepEqual(set.state().copy, {});
});

test('a read that has begun before a click changes nothing after it', async () => {
  stored = { ...stored, slots: [made('a')] };
  const set = await open();
  const late = Promise.withResolvers<unknown>();
  const before = { ok: true, set: structuredClone(stored) };
  // Holds the answer of the read back until the click below is through. What it then delivers was
  // copied before the set was working.
  onCommand.status = () => late.promise;
  const reading = set.read();
  stored = { ...stored, status: '生成中', working: true };
  await set.goOn();
  late.resolve(before);
  await reading;
  assert.equal(set.state().set?.working, true);
});

test('a refused choice jumps back, and only images that the seller sees as wanted go into the listing', async () => {
  stored = { ...stored, slots: [made('a'), made('b'), slot('c')] };
  const set = await open();
  // The host refuses the change of a and stores the one of b, so one choice has to be undone while
  // the other stays.
  onCommand.select = ({ slot_id, selected }) => {
    if (slot_id === 'a') throw new Error('图片正在处理，请先暂停后操作');
    stored = { ...stored, slots: [made('a'), { ...made('b'), selected: selected === true }, slot('c')] };
  };
  set.select('a', false);
  set.select('b', false);
  // Both choices show at once, before the host has answered either.
  assert.deepEqual(Object.keys(set.state().choices), ['a', 'b']);
  // It waits until the choices are there.
  const accepting = set.accept();
  assert.deepEqual(set.state().doing, 'accepting');
  await accepting;
  assert.deepEqual(set.state().choices, {});
  // Slot a is selected again because its change was refused, and b is off as chosen. Slot c stays
  // selected but has no image, so it can't be among the accepted ones.
  assert.deepEqual(
    set.state().set?.slots.map(({ selected }) => selected),
    [true, false, true],
  );
  // The host refuses what isn't the stored selection, so the seller sees the image that has jumped back.
  assert.deepEqual(sent.at(-1), ['accept', { id: 'p', job_id: 'p', set_id: 'one', selected_slot_ids: [] }]);
});

test('another set takes the place of paid images only when they are in the listing, or the seller agrees', async () => {
  stored = { ...stored, input_changed: true, slots: [made('a'), slot('b')] };
  const set = await open();
  agreed = false;
  await set.startAnother();
  // The seller was asked and said no, so no command went out.
  assert.deepEqual([questions.length, sent.length], [1, 0]);
  stored = { ...stored, status: '已完成' };
  await set.read();
  await set.startAnother();
  // Still one question: with the status 已完成 the second attempt goes straight to prepare, although
  // agreed is still false.
  assert.deepEqual([questions.length, sent.map(([action]) => action)], [1, ['prepare']]);
});

test('a click is carried out once, also when only its answer was lost', async () => {
  stored = { ...stored, slots: [slot('a')] };
  const set = await open();
  const answer = Promise.withResolvers<void>();
  // The host does carry out the command, and only then reports an unknown result.
  onCommand.run = async () => {
    await answer.promise;
    stored = { ...stored, working: true };
    throw new Error('操作超时，结果未知');
  };
  const first = set.goOn();
  // Comes while the first click still waits for its answer and is dropped, so one run is sent.
  await set.goOn();
  answer.resolve();
  await first;
  assert.equal(sent.length, 1);
  // The seller sees the images being made and no failure, as the set itself shows that the click
  // worked.
  assert.deepEqual([set.state().failure, set.state().set?.working], [undefined, true]);
});

test('the set that takes the place of an old one has the same id until it is there', async () => {
  stored = { ...stored, input_changed: true };
  const set = await open();
  // The answer is lost and stored is unchanged, so nobody can tell yet whether the new set exists.
  onCommand.prepare = () => {
    throw new Error('操作超时，结果未知');
  };
  await set.start();
  onCommand.prepare = ({ set_id }) => {
    stored = { ...stored, set_id: String(set_id), input_changed: false };
  };
  await set.start();
  stored = { ...stored, input_changed: true };
  await set.start();
  // The repeat after the lost answer carries the first id again. Once the host has stored a set
  // under it, the next start needs a fresh one.
  const [lost, second, third] = sent.map(([, { set_id }]) => set_id);
  assert.ok(lost && lost !== 'one');
  assert.equal(lost, second);
  assert.notEqual(second, third);
});

test('photos are recognised before the texts are written, and once more only when the seller agrees to pay again', async () => {
  // An input with the target plan-images means that the photos have to be confirmed first, so
  // start begins with recognition.
  stored = { ...stored, set_id: undefined, missing: [{ label: '图片用途确认', target: 'plan-images' }] };
  const set = await open();
  onCommand.intake_recognize = () => {
    throw new Error('上次识别结果未知，请刷新后人工确认或重新发起');
  };
  await set.start();
  assert.equal(set.state().failure?.of, 'recognizing');
  agreed = false;
  await set.start();
  // The second start asks before it would pay again. After the refusal the one command sent is
  // still the first attempt.
  assert.deepEqual([questions.length, sent.length], [1, 1]);

  agreed = true;
  const billing = { request_records: [] };
  const receipt = { request_id: 'oc-r', source_digest: 'd', billing } as unknown as RecognizedIntake;
  onCommand.intake_recognize = () => receipt;
  await set.start();
  const [first, again] = sent.map(([, payload]) => payload);
  assert.deepEqual([first?.request_id, first?.retry], ['oc-p', undefined]);
  // The first request has an id formed from the product. The agreed repeat gets a new id and says
  // retry, so the two can be told apart.
  assert.match(`${again?.request_id} ${again?.retry}`, /^oc-r-\S+ true$/);
  assert.deepEqual([set.state().isConfirming, set.state().receipt], [true, receipt]);

  // The seller confirms them another time, and nothing is paid again.
  set.postpone();
  await set.start();
  stored = { ...stored, missing: [] };
  // With nothing missing any more, confirming the photos goes straight on to prepare. The list
  // below has no second recognition, because the receipt was kept while the seller postponed.
  await set.confirmPhotos({ images: [], rows: [], appearance: '蓝色', relations: [] });
  assert.deepEqual(
    sent.slice(2).map(([action]) => action),
    ['intake_confirm', 'prepare'],
  );
});

test('the answer to a question settles exactly the calls that it has named', async () => {
  const calls = [{ attempt_id: 'a' }, { attempt_id: 'b' }];
  const prompt = { title: '重发 2 个结果未知的请求？' };
  // The question names two calls, while the check itself belongs to b. The answer has to carry
  // both facts.
  stored = { ...stored, recovery_check: { attempt_id: 'b', calls, prompt } as never };
  const set = await open();
  agreed = false;
  await set.settle();
  assert.deepEqual([questions, sent], [[prompt.title], []]);
  agreed = true;
  await set.settle();
  const [, payload] = sent[0] ?? [];
  // Both named calls are settled by one command, and the id of the check goes along separately.
  assert.deepEqual(payload?.settle_attempt_ids, ['a', 'b']);
  assert.equal(payload?.retry_unknown_check_attempt_id, 'b');
});
