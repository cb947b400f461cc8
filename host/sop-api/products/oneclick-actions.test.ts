/*
 * Runs the oneclick actions of a product against a fake engine that keeps one set in memory and
 * notes the operations it is given. testEngine builds the fake, and openSet opens a product on it
 * and adds helpers: send runs an action, store changes the preparation directly, complete settles
 * the inputs. An action travels from send through the service to dispatch, and the answer comes
 * from the stored set. The tests share the engine's state object with it, so they can hold a plan
 * back or give the set images. A prepare is refused until complete has run.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Payload, ResultOf } from '../../../contract/commands/index.ts';
import { adoptedCopy, type CopySkills } from '../../../contract/copy-skills.ts';
import type { MissingInput } from '../../../contract/oneclick-set.ts';
import { bytesDigest, canonicalDigest } from '../../../platform/digest.ts';
import { testPhoto } from '../../../workbench/preparation/files/test-photos.ts';
import type { OneclickEngine, StoredSet } from '../../../workbench/preparation/oneclick/engine.ts';
import { openProduct } from '../test-product.ts';

type Answer = ResultOf<'sop.preparation_oneclick_accept'>;

/** Keeps one set in memory. While `planning` waits, a plan is being made. */
function testEngine() {
  // An operation is noted as soon as its dispatch begins, so the list shows the order of starts,
  // even for a prepare that is still waiting.
  const calls: string[] = [];
  // The tests get this same object and change it after the engine is in use, so its fields have to
  // be read at the moment of each call and not be copied out early.
  const state: { set?: StoredSet; planning?: Promise<void> } = {};
  // The cast hides that there is no set before the first prepare. The snapshot below is what tells
  // the two situations apart.
  const current = async () => state.set as StoredSet;
  const budget = { budget_cny: 8, total_cny: 2, total_cap_cny: 50, channel: { id: 'own', name: '测试渠道' } };
  const engine: OneclickEngine = {
    input: ({ preparation: { name }, source_images }) => ({ name, photos: source_images.length }),
    sha: canonicalDigest,
    snapshot: async () => Boolean(state.set),
    status: current,
    budget: async () => budget,
    async dispatch(operation, record, value) {
      calls.push(operation);
      if (operation === 'prepare') {
        const estimate = { estimate_cny: 3.5, estimate_minutes: 8, redo_cny: 0.35, edit_cny: 0.12 };
        // The budget is spread in last and supplies budget_cny, total_cny, total_cap_cny and the
        // channel, so the set shows the same figures that the budget call gives before there is a
        // set.
        const costs = { ...estimate, spent_cny: 0, reserved_cny: 0, unclear_cny: 0, ...budget };
        const set: StoredSet = {
          set_id: 'set-1',
          status: '等你确认',
          stage_text: '',
          slots: [],
          missing: [],
          ...costs,
        };
        // A later prepare keeps the first set and its digest. The set is stored before the wait
        // below, so a test can see it and act on it while its plan is still being made.
        state.set ??= { ...set, input_digest: canonicalDigest(value) };
        // With no planning promise this goes straight on. With one, the prepare stays open until
        // the test resolves it.
        await state.planning;
      }
      // A record that carries a digest has to carry that of the stored set. Records without one
      // pass unchecked.
      if ('input_digest' in record) assert.equal(record.input_digest, state.set?.input_digest);
      return current();
    },
    markAccepted: current,
  };
  return { engine, calls, state };
}

async function openSet(t: TestContext) {
  const { engine, calls, state } = testEngine();
  const product = await openProduct(t, undefined, { oneclick: engine });
  const { service, id, act, attachNew, read } = product;
  // The preparation is read inside the turn, so the changes go onto its latest state. The merge is
  // shallow: passing options or facts replaces the whole value.
  const store = (changes: Payload) =>
    service.inTurn(id, save => save({ preparation: { ...service.get(id).preparation, ...changes } }));
  // The body comes after job_id, so a test can put another job_id in its place.
  const send = (action: string, body: Payload = {}) =>
    act<Answer>(`oneclick_${action}`, { job_id: id, ...body });

  /** Settles all that a set needs. */
  async function complete(): Promise<void> {
    const { data } = await testPhoto('a.png');
    const { preparation } = await attachNew({ '主图.png': Buffer.from(data, 'base64') });
    // The SKU candidate confirmed below has to name a SKU of the real form, so its id is read from
    // there.
    const [sku] = (await read()).form?.skus ?? [];
    // The value may be empty: an empty list of relations that is confirmed still counts as
    // settled.
    const found = (value: unknown) => ({ status: 'confirmed', confirmed: true, value });
    const title_rule = { valid: true, title: '折叠收纳箱' };
    // The selling point rests on the fact with id 'f', which is stored together with it below. The
    // cast is needed because just the adopted parts are filled in.
    const copy_skills = {
      title: { adopted: { ...adoptedCopy('title', '折叠收纳箱', 'manual'), title_rule } },
      selling_points: {
        adopted: adoptedCopy('selling_points', [{ id: 'p', text: '可折叠', fact_ids: ['f'] }], 'manual'),
      },
    } as unknown as CopySkills;
    await store({
      attachments: preparation.attachments?.map(photo => ({ ...photo, role: 'product_primary' })),
      facts: [{ id: 'f', field: '特点', value: '可折叠', source: '供应商', status: 'confirmed' }],
      copy_skills,
      options: {
        image_intake: {
          purposes_confirmed: true,
          appearance: found('灰色箱体'),
          relations: found([]),
          sku_candidates: [{ id: sku?.id, confirmed: true }],
        },
      },
    });
  }
  return { ...product, calls, state, store, send, complete };
}

test('a seller learns what is missing for main images, and nothing is asked for before it is there', async t => {
  const { send, complete, calls, store } = await openSet(t);
  const { set } = await send('status');
  // The comparison covers the order of the labels as well as their presence. Adding or moving an
  // input changes this list and the start of the refusal below.
  assert.deepEqual(
    set.missing.map(({ label }: MissingInput) => label),
    [
      ...['实物主照片', '商品事实确认', 'SKU资料确认', '图片用途确认', '外观描述确认', '照片大小关系确认'],
      '已采用标题和卖点',
    ],
  );
  // No set exists yet, so the channel name can only come from the engine's budget.
  assert.deepEqual([set.status, set.channel?.name], ['not_started', '测试渠道']);
  await assert.rejects(send('prepare'), /请先补全资料.*实物主照片、商品事实确认/);

  await complete();
  assert.deepEqual((await send('status')).set.missing, []);
  // The inputs are complete by now, so each refusal is due to its body alone: a job_id of another
  // product, a set_id with a dot, and one of 101 characters.
  for (const [body, message] of [
    [{ job_id: 'b'.repeat(64) }, /不属于当前商品/],
    [{ set_id: 'a.b' }, /图片任务编号无效/],
    [{ set_id: 'a'.repeat(101) }, /图片任务编号无效/],
  ] as const)
    await assert.rejects(send('prepare', body), message);
  // The refusals came before the engine was reached, and asking for the status dispatches nothing
  // either.
  assert.deepEqual(calls, []);
  await send('prepare');
  // Inputs are checked again on a run. Taking the facts away after the plan was made is enough to
  // have it refused.
  await store({ facts: [] });
  await assert.rejects(send('run'), /商品事实确认/);
});

test('a paid run can be looked at and stopped while others work, and when the product has changed or is locked', async t => {
  const { send, complete, state, calls, service, id, act, route, store } = await openSet(t);
  await complete();
  const planning = Promise.withResolvers<void>();
  state.planning = planning.promise;
  const first = send('prepare');
  // Waits until the first prepare has stored its set and stands at the planning promise.
  // setImmediate lets file and network work go on between the looks, which a loop of resolved
  // promises would not.
  while (!state.set) await new Promise(setImmediate);
  // This must not be awaited here: the planning promise is resolved further down, so the test
  // would wait for itself.
  const second = send('prepare');
  assert.equal((await send('pause')).set.set_id, 'set-1');
  // The fake's input is made of the name and the number of photos, so the rename is what later
  // makes input_changed true.
  await act('save', { data: { name: '新名称' } });
  assert.deepEqual(calls, ['prepare', 'pause'], 'the second plan waits for the first one');
  planning.resolve();
  await first;
  // The product was renamed while this one waited, so it may succeed or be refused. Both are fine
  // here, and the catch keeps a refusal from failing the test.
  await second.catch(() => {});

  await store({ facts: [] });
  // The cancel is sent from inside the product's turn. If it needed a turn of its own, it would
  // wait for this callback, which in turn waits for it.
  await service.inTurn(id, async save => {
    await save({ state: 'executing' });
    // Without any revision, as the page sends it.
    const { set } = await route<Answer>('POST', `preparation-jobs/${id}/oneclick_cancel`, { job_id: id });
    assert.deepEqual([set.input_changed, set.missing.length > 0], [true, true]);
  });
  // The state 'executing' was saved above and outlasts the turn. It stops a run, though it did not
  // stop the cancel.
  await assert.rejects(send('run'), /任务已锁定/);
});

test('images are shown small, and whole on demand, as long as they are the ones that were made', async t => {
  const { send, complete, state, root } = await openSet(t);
  await complete();
  await send('prepare');
  const image = Buffer.from((await testPhoto('a.png')).data, 'base64');
  const image_path = join(root, 'runtime/one.png');
  writeFileSync(image_path, image);
  const made = { image_path, sha256: bytesDigest(image) };
  // The stored set is changed in place, so the next status returns these slots. The first has one
  // image that is also its sole version, and the second has none.
  Object.assign(state.set ?? {}, { slots: [{ id: 'one', ...made, versions: [made] }, { id: 'two' }] });

  const { set } = await send('status');
  const [one, two] = set.slots;
  // The file is a PNG while the preview is a JPEG, so the preview has been made from the image and
  // is not the file itself.
  assert.match(one?.preview ?? '', /^data:image\/jpeg/);
  assert.deepEqual([one?.versions?.[0]?.preview, two?.preview], [one?.preview, '']);
  // The cast is there because the usual answer type has no original. It is the preview_slot_id
  // that asks for it.
  const whole = (preview_slot_id: string) =>
    send('status', { preview_slot_id }) as unknown as Promise<{ original: { data_url: string } }>;
  const { original } = await whole('one');
  assert.equal(original.data_url, `data:image/png;base64,${image.toString('base64')}`);
  await assert.rejects(whole('two'), /原图不存在/);
  // The path stays the same but the bytes no longer give the stored sha256, so the whole image is
  // refused rather than shown as the one that was made.
  writeFileSync(image_path, 'another file');
  await assert.rejects(whole('one'), /图片指纹已变化/);
});
