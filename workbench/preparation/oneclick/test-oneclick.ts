/*
 * Stands in for the image engine in tests and brings a product to the point where a set can be
 * made for it. `testEngine` answers from one `state` object that it shares with the test, so a
 * test can put a set there or hold back a plan. Slots from `finishedSlot` are backed by real files
 * under the test's root, and their digests are taken from the same bytes. `completeInputs` works
 * on the product itself, through its service.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { OneclickSlot } from '../../../contract/images/oneclick-set.ts';
import { adoptedCopy, type CopySkills } from '../../../contract/products/listing-texts.ts';
import { showsProduct } from '../../../contract/products/photos.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import type { SetView } from '../../../images/oneclick/index.ts';
import { inputDigest, inputOf, type OneclickInput } from '../../../images/oneclick/product-input.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { testPhoto } from '../files/test-photos.ts';
import type { openProduct } from '../test-opened-product.ts';
import type { OneclickEngine } from './engine.ts';

/** Keeps one set in memory. While `planning` waits, a plan is being made. */
export function testEngine() {
  // Noted before the work starts, so an operation that fails afterwards is listed too.
  const calls: string[] = [];
  const state: { set?: SetView; planning?: Promise<void> } = {};
  // The cast hides that there is no set before the first `prepare` or before the test has put one
  // there.
  const current = async () => state.set as SetView;
  const budget = {
    estimate_cny: 3.5,
    estimate_minutes: 8,
    redo_cny: 0.35,
    edit_cny: 0.12,
    budget_cny: 8,
    total_cny: 2,
    set_cap_cny: 8,
    total_cap_cny: 50,
    channel: { id: 'own', name: '测试渠道' },
  };
  const engine: OneclickEngine = {
    input: product => inputOf('/', product),
    has: async () => Boolean(state.set),
    status: current,
    budget: async () => budget,
    async dispatch(operation, record, value) {
      calls.push(operation);
      if (operation === 'prepare') {
        const costs = { spent_cny: 0, reserved_cny: 0, unclear_cny: 0, ...budget };
        const set: SetView = {
          set_id: 'set-1',
          status: '等你确认',
          stage_text: '',
          slots: [],
          missing: [],
          ...costs,
        };
        // An existing set stays, with its old digest, even when `prepare` is called with another
        // input.
        state.set ??= { ...set, input_digest: inputDigest(value as OneclickInput) };
        // The set is in `state` already, so `has` says true while the plan is still waiting.
        await state.planning;
      }
      // An operation that names an input must mean the one the set was made for.
      if ('input_digest' in record) assert.equal(record.input_digest, state.set?.input_digest);
      const set = await current();
      // Only the answer carries the selection; the set in `state` stays as it was.
      return operation === 'accept' ? { ...set, validated_selection: selectionOf(set) } : set;
    },
    async markAccepted() {
      calls.push('markAccepted');
    },
  };
  return { engine, calls, state };
}

function selectionOf({ slots }: SetView) {
  return slots
    .filter(({ selected }) => selected)
    .map(({ order, image_path = '', sha256 = '' }) => {
      return { order, image_path, sha256 };
    });
}

/** An image of a set, as the engine has made it. Each shade is another one. */
export async function finishedSlot(root: string, order: number, shade = order): Promise<OneclickSlot> {
  // Order 2 gives `2-2.png`, and with shade 5 `2-5.png`, so a slot that is made again doesn't
  // overwrite the earlier file.
  const image = Buffer.from((await testPhoto(`${order}`, { shade })).data, 'base64');
  const folder = join(root, 'runtime/image-connector/assets');
  mkdirSync(folder, { recursive: true });
  const image_path = join(folder, `${order}-${shade}.png`);
  writeFileSync(image_path, image);
  const texts = { title: '', subtitle: '', labels: [] };
  const made = { image_path, sha256: bytesDigest(image) };
  return { id: `s${order}`, order, ...texts, ...made, state: 'completed', selected: true };
}

type Product = Pick<Awaited<ReturnType<typeof openProduct>>, 'service' | 'id' | 'read' | 'attachNew'>;

/** Settles all that a set needs. */
export async function completeInputs({ service, id, read, attachNew }: Product): Promise<void> {
  const { form, preparation: before } = await read();
  const { data } = await testPhoto('a.png');
  // A product that has photos keeps them; one is attached only when there are none.
  const { preparation } = before.attachments?.length
    ? { preparation: before }
    : await attachNew({ '主图.png': Buffer.from(data, 'base64') });
  const usage = { id: 'f', field: '用途', value: '收纳换季衣物', source: '供应商', status: 'confirmed' };
  const { skus = [] } = form ?? {};
  const found = (value: unknown) => ({ status: 'confirmed', confirmed: true, value });
  // An adopted title is kept, but is adopted anew as a manual one. The selling point below relies
  // on the fact `f`, so both ids must stay equal.
  const title = preparation.copy_skills?.title?.adopted?.value ?? '折叠收纳箱';
  const title_rule = { valid: true, title };
  const copy_skills = {
    title: { adopted: { ...adoptedCopy('title', title, 'manual'), title_rule } },
    selling_points: {
      adopted: adoptedCopy('selling_points', [{ id: 'p', text: '可折叠', fact_ids: ['f'] }], 'manual'),
    },
  } as unknown as CopySkills;
  const image_intake = {
    purposes_confirmed: true,
    appearance: found('灰色箱体'),
    relations: found([]),
    sku_candidates: skus.map(({ id }) => ({ id, confirmed: true })),
  };
  // Photos that show the product already keep their role, and all others become primary ones.
  const changes = {
    attachments: preparation.attachments?.map(photo =>
      showsProduct(photo) ? photo : { ...photo, role: 'product_primary' },
    ),
    facts: [...(preparation.facts ?? []), usage],
    copy_skills: { ...preparation.copy_skills, ...copy_skills },
    options: { ...preparation.options, image_intake },
  } as PreparationRecord;
  // The preparation is read again inside the turn, so fields outside `changes` are those of that
  // moment.
  await service.inTurn(id, save => save({ preparation: { ...service.get(id).preparation, ...changes } }));
}
