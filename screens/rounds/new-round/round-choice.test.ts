/*
 * Drives the round choice without any interface, against a fake host that records each order it
 * gets. An answer queued for an action is used up first, and after that the standing answers in
 * HOST apply, so a test can make one call fail or hang and let the retry succeed. Orders, rounds,
 * source and queued answers are shared variables that are reset before each test. The checks look
 * at the choice's state and at which orders were sent with which request key.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { message } from 'antd';
import type { RoundSource } from '../../../contract/rounds/source.ts';
import type { MultiLinkRound } from '../../../contract/rounds/state.ts';
import { createRoundChoice } from './round-choice.ts';
import type { TaskStore } from './store-choices.ts';

interface Order {
  action: string;
  store_record_ids: string[];
  request_key: string;
  components?: string[];
}

let sent: Order[];
let rounds: MultiLinkRound[];
let source: Partial<RoundSource>;
/** Takes the place of the usual answers to an action, one after the other. */
let answers: Record<string, (() => unknown)[]>;

const HOST: Record<string, (order: Order) => unknown> = {
  // Reads the variable when it is called, so a test can change the rounds while the choice is
  // open.
  v2_round_list: () => ({ rounds }),
  // Echoes the stores it was asked for, because the choice reuses a source only if its stores
  // match the chosen ones. Fields set by a test override the rest.
  v2_source: ({ store_record_ids }) => ({
    blockers: [],
    selling_points: ['加厚'],
    store_record_ids,
    ...source,
  }),
  v2_source_confirm: () => ({ blockers: [] }),
  // One round for each key
  v2_create: ({ request_key }) => plan(request_key),
  // The plan id is the request key, so comparing a round's planId with a key shows whether a retry
  // reached the same round.
  v2_clone_editable: ({ request_key }) => plan(request_key),
  v2_generate: () => ({}),
  v2_state: () => ({}),
};

function plan(plan_id: string) {
  return { plan_id, state: { plan_id, revision: 1, title: { links: {} } } };
}

async function invoke(_: string, order: Order): Promise<unknown> {
  sent.push(order);
  // shift uses up one queued answer per call. Without any left, the standing answer applies.
  const planned = answers[order.action]?.shift();
  return planned ? planned() : HOST[order.action]?.(order);
}
Object.assign(window, { listingApp: { invoke } });

beforeEach(() => {
  [sent, rounds, source, answers] = [[], [], {}, {}];
});

const store = (id: string, published = false): TaskStore => ({
  store_record_id: id,
  store_name: id,
  code: id,
  published,
});
const STORES = ['a', 'b', 'c', 'd', 'e', 'f', 'g'].map(id => store(id));
/**
 * Thrown inside the async invoke, so the caller sees a rejected promise. Tests look for this text
 * in the state.
 */
const fail = () => {
  throw new Error('磁盘已满');
};
const actions = () => sent.map(({ action }) => action);
const lastSent = (action: string) => sent.findLast(order => order.action === action);

/**
 * The pause lets the list of rounds arrive, and then the source, which is read only after it.
 */
async function openChoice(stores = STORES) {
  const choice = createRoundChoice('product', stores);
  const close = choice.open();
  await pause(5);
  return { choice, close };
}

test('the first five stores are chosen that have nothing of the product yet', async () => {
  const earlier = { plan_id: 'r', created_at: '', link_count: 2, copyable: true };
  // Store a has a round and b is already published, which leaves exactly c to g out of seven.
  rounds = [{ ...earlier, stores: ['a', 'b'], published_store_ids: ['b'] }];
  const { choice } = await openChoice();
  const { stores, chosen } = choice.state();
  assert.deepEqual(chosen, ['c', 'd', 'e', 'f', 'g']);
  assert.deepEqual(
    stores.slice(0, 3).map(({ published, has_round }) => [published, has_round]),
    [
      [false, true],
      [true, false],
      [false, false],
    ],
  );
  // A sixth store is refused, and the choice stays as it was.
  choice.chooseStore('a', true);
  assert.equal(choice.state().chosen.length, 5);
  // Unticking c, d, e and f works. The last store can't be unticked, so g remains.
  for (const id of chosen) choice.chooseStore(id, false);
  assert.deepEqual(choice.state().chosen, ['g']);
});

test('no store is chosen for the seller while nobody knows the earlier rounds', async () => {
  answers.v2_round_list = [fail];
  const { choice } = await openChoice();
  assert.deepEqual(choice.state().chosen, []);
  assert.match(choice.state().roundsFailure, /磁盘已满/);
  // With no store chosen, generate returns before it asks the host for anything.
  await choice.generate(true);
  assert.ok(!actions().includes('v2_create'));
  await choice.readRounds();
  assert.equal(choice.state().chosen.length, 5);
});

test('late answers change neither the stores that the seller has chosen nor the product that was read for them', async () => {
  const list = Promise.withResolvers();
  const first = Promise.withResolvers();
  // The first source read, for f alone, hangs. The second, for f and g, gets the standing answer.
  answers = { v2_round_list: [() => list.promise], v2_source: [() => first.promise] };
  const { choice } = await openChoice();
  choice.chooseStore('f', true);
  choice.chooseStore('g', true);
  // The seller has ticked stores by now, so the list may update what is known about them but not
  // choose others.
  list.resolve({ rounds });
  await pause(5);
  // A newer read has begun since, so this answer and its blocker are dropped.
  first.resolve({ store_record_ids: ['f'], blockers: ['主图'] });
  await pause(5);
  assert.deepEqual(choice.state().chosen, ['f', 'g']);
  assert.deepEqual(choice.state().source?.store_record_ids, ['f', 'g']);
});

test('a round whose answer was lost isn’t made a second time, and the next one is another', async () => {
  const { choice } = await openChoice();
  answers.v2_create = [fail];
  await choice.generate(true);
  assert.deepEqual(choice.state().failure, { step: 'generate', reason: '磁盘已满' });
  // The failed create keeps its key: the host may have made the round although the answer never
  // came.
  const key = lastSent('v2_create')?.request_key;

  // This time it is made, and can't begin.
  answers.v2_generate = [fail];
  await choice.generate(true);
  await pause(5);
  assert.equal(choice.state().round?.planId, key);
  assert.match(choice.state().round?.state().failure ?? '', /磁盘已满/);
  // No title has left the waiting state, so the stores stay ticked and the next click asks for the
  // same round.
  choice.backToChoice();
  await choice.generate(true);
  assert.equal(choice.state().round?.planId, key);
  await pause(5);

  // The last attempt did begin, which cleared the key. The next create gets a new one.
  choice.backToChoice();
  await choice.generate(true);
  assert.notEqual(choice.state().round?.planId, key);
});

test('whoever comes back from a round that has begun ticks its stores again before more is paid', async () => {
  const { choice } = await openChoice([store('a'), store('b')]);
  choice.chooseStore('b', false);
  // A title that is no longer waiting is what marks the round as begun.
  const title = { links: { l: { status: { status: 'generating' } } } };
  answers.v2_generate = [() => ({ state: { revision: 2, title } })];
  await choice.generate(true);
  await pause(5);
  const earlier = { plan_id: 'r', created_at: '', link_count: 1, copyable: true };
  rounds = [{ ...earlier, stores: ['a'], published_store_ids: [] }];
  choice.backToChoice();
  // Cleared at once, before the rounds are read again. Otherwise a quick second click would pay
  // for store a twice.
  assert.deepEqual(choice.state().chosen, []);
  await pause(5);
  // The fresh list shows a with a round, so only b is free to be chosen.
  assert.deepEqual(choice.state().chosen, ['b']);
});

test('other stores or another number make another round', async () => {
  const { choice } = await openChoice();
  const keys = new Set<unknown>();
  // The first pass changes nothing and sets the key to compare with. Each later change has to drop
  // it.
  for (const change of [() => {}, () => choice.setLinkCount(25), () => choice.chooseStore('a', false)]) {
    // Failing the create keeps the key and leaves the seller at the choice, so only the change
    // itself can bring a new key.
    answers.v2_create = [fail];
    change();
    await choice.generate(true);
    keys.add(lastSent('v2_create')?.request_key);
  }
  assert.equal(keys.size, 3);
  // 25 was cut to the limit of 10.
  assert.equal(choice.state().linkCount, 10);
});

test('without a key for images, only titles and SKU texts begin', async () => {
  for (const [withImages, components] of [
    [true, undefined],
    [false, ['title', 'sku']],
  ] as const) {
    const { choice } = await openChoice();
    await choice.generate(withImages);
    // With images the order carries no components at all, which the host order shows as undefined.
    assert.deepEqual(lastSent('v2_generate')?.components, components);
  }
});

test('a product that has changed since is read again before the seller tries once more', async () => {
  source = { confirmation_required: true, source_digest: 'old' };
  const { choice } = await openChoice();
  source = { confirmation_required: true, source_digest: 'new' };
  // A failed confirmation reads the source again before the error is passed on, so the new digest
  // is in the state and no round was created.
  answers.v2_source_confirm = [fail];
  await choice.generate(true);
  assert.equal(choice.state().source?.source_digest, 'new');
  assert.equal(choice.state().round, null);
  // The retry confirms what was just read, and only then creates and begins.
  await choice.generate(true);
  assert.deepEqual(actions().slice(-3), ['v2_source_confirm', 'v2_create', 'v2_generate']);
});

test('after the dialog was closed, no round is made, and the seller is told', async t => {
  const told = t.mock.method(message, 'error', () => () => {});
  source = { confirmation_required: true };
  const { choice, close } = await openChoice();
  const confirmed = Promise.withResolvers();
  answers.v2_source_confirm = [() => confirmed.promise];
  // Not awaited: close has to run while generate is still suspended. When it goes on, it finds the
  // dialog closed and throws before creating.
  const generated = choice.generate(true);
  close();
  confirmed.resolve({ blockers: [] });
  await generated;
  assert.ok(!actions().includes('v2_create'));
  // Nobody sees the state of a closed dialog, so the failure goes out as a message.
  assert.match(String(told.mock.calls[0]?.arguments[0]), /链接没有生成/);
});

test('the same round is copied once', async () => {
  const { choice } = await openChoice();
  answers.v2_clone_editable = [fail];
  await choice.copyRound('old');
  const key = lastSent('v2_clone_editable')?.request_key;
  // The second copy succeeds under the key of the failed one, which shows in the plan id.
  await choice.copyRound('old');
  assert.equal(choice.state().round?.planId, key);
});

test('a product that can’t be read says so, and is read again', async () => {
  answers.v2_source = [fail];
  // Store a already has a round, so none is chosen. The product is read all the same, for the
  // stores on show.
  rounds = [
    { plan_id: 'r', created_at: '', link_count: 2, copyable: true, stores: ['a'], published_store_ids: [] },
  ];
  const { choice } = await openChoice([store('a')]);
  assert.match(choice.state().sourceFailure, /磁盘已满/);
  await choice.readSource();
  assert.deepEqual([choice.state().sourceFailure, choice.state().source?.blockers], ['', []]);
});
