/*
 * Checks that the large parts of a product go to packed files of their own, and that the work on
 * products still sees it whole. The tests write a product through `save`, which packs, and compare
 * `stored`, the bare record, with `get`, which joins the parts to it again. Unpacked parts stay in
 * memory, so a test that must read the files opens the same folder a second time. The later tests
 * cover lost, blocked and leftover files.
 */
import assert from 'node:assert/strict';
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ImageDraft } from '../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../contract/images/planned-image.ts';
import type { NamedImagePlan } from '../../contract/images/saved-plans.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { pack } from '../../platform/packed.ts';
import { openRecordStore } from '../../platform/record-store.ts';
import { blockFile } from '../../platform/test-system.ts';
import { withWholeProducts } from './packed-parts.ts';
import { JOBS_FILE, removeUnnamedParts } from './part-files.ts';
import { readyProduct } from './test-product.ts';

/**
 * Each `copy` has 8 × 30 = 240 characters, so one list has more than 120,000. That alone passes
 * the 100,000 from which parts are packed, and the product below holds the list five times.
 */
const IMAGES = Array.from(
  { length: 500 },
  (_, index) => ({ id: `image-${index}`, copy: '大容量，可折叠。'.repeat(30) }) as ImageSlot,
);

/** An adopted plan whose images were ordered. */
function plannedProduct(): ListingJob {
  const { job } = readyProduct();
  const { preparation } = job;
  const order = preparation.requests['order-images'];
  if (order) order.input = { image_plan: IMAGES };
  preparation.operation_plan = {
    state: '已采用方案',
    revision: 2,
    proposed: { title: '收纳箱' },
    adopted: { title: '收纳箱', images: IMAGES },
    image_draft: { images: IMAGES } as ImageDraft,
  };
  preparation.image_plans = ['first', 'second'].map(
    image_plan_id => ({ image_plan_id, config: { version: 2, images: IMAGES } }) as unknown as NamedImagePlan,
  );
  return job;
}

/** Opens the jobs as each start of the program does. */
async function openJobs(t: TestContext, folder = mkdtempSync(join(tmpdir(), 'vendara-'))) {
  // A test may open one folder several times, and each opening registers its removal. With
  // `force`, those that find it gone don't fail.
  t.after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  const store = await openRecordStore<ListingJob>(join(folder, JOBS_FILE), { name: '', precaution: '' });
  const stored = (id: string) => store.read(id) as ListingJob;
  // Writes past the packing, as code does that knows only the stored job. For a new id there is
  // nothing to spread, so the first change makes the job.
  async function change(id: string, changes: Partial<ListingJob>): Promise<ListingJob> {
    await store.write({ ...stored(id), ...changes });
    return stored(id);
  }
  const jobs = withWholeProducts(folder, {
    get: stored,
    find: store.read,
    // Starts the work at once and queues nothing, so a test has to await one change before it
    // begins the next.
    inTurn: (id, work) => work(changes => change(id, changes)),
  });
  const save = (id: string, changes: Partial<ListingJob>) => jobs.inTurn(id, save => save(changes));
  const parts = join(folder, 'runtime/sop-api/parts');
  const { readAll: all, close } = store;
  return { folder, parts, get: jobs.get, inTurn: jobs.inTurn, save, stored, change, all, close };
}

test('a product with many images takes little room, and is whole for all who work on it', async t => {
  const product = plannedProduct();
  const { id } = product;
  const { folder, get, save, stored } = await openJobs(t);
  assert.deepEqual(await save(id, product), product);
  // Measured on the bare record. Had one of the five lists stayed in it, the size would be over
  // 120,000.
  const size = JSON.stringify(stored(id)).length;
  assert.ok(size < 20_000, `${size}`);
  assert.equal(stored(id).preparation?.operation_plan?.state, '已采用方案');
  assert.deepEqual((await openJobs(t, folder)).get(id), product);

  // `get` hands out the very parts that are kept in memory, so the test changes a clone.
  const withoutPlan = structuredClone(get(id));
  Object.assign(withoutPlan.preparation ?? {}, {
    operation_plan: { revision: 3 },
    requests: {},
    image_plans: [],
  });
  await save(id, withoutPlan);
  // What is left is under the limit, so it is stored unpacked. The comparison is strict: no
  // `packed_parts` key may remain.
  assert.deepEqual(stored(id), withoutPlan);
});

test('a change of something small neither packs the images again nor loses them', async t => {
  const product = plannedProduct();
  const { id } = product;
  const { get, save, stored, change } = await openJobs(t);
  await save(id, product);
  const { packed_parts } = stored(id);
  const renamed = structuredClone(get(id));
  Object.assign(renamed.preparation ?? {}, { name: '新名称' });
  await save(id, renamed);

  // The listing jobs know only what is stored.
  const { preparation } = stored(id);
  const execution_status = '已发布';
  // The status goes into the stored plan, beside the digest. When the parts are joined, fields of
  // the stored plan win over packed ones, so `get` shows it.
  await change(id, {
    preparation: { ...preparation, operation_plan: { ...preparation?.operation_plan, execution_status } },
  });
  Object.assign(renamed.preparation?.operation_plan ?? {}, { execution_status });
  assert.deepEqual(get(id), renamed);
  // Compares identity. The name isn't among the parts, so their digest stays the same and the
  // stored object is passed on. Packing again would have made a new one.
  assert.equal(stored(id).packed_parts, packed_parts);
});

test('a product that an earlier version has stored opens as before, and its parts leave the job with its next change', async t => {
  const product = plannedProduct();
  const { id, preparation = {} } = product;
  const { adopted, proposed, image_draft, ...operation_plan } = preparation.operation_plan ?? {};
  const { input, ...order } = preparation.requests?.['order-images'] ?? {};
  const requests = { ...preparation.requests, 'order-images': order as never };
  const packed = { plan: { adopted, proposed, image_draft }, inputs: { 'order-images': input } };
  const { folder, get, save, stored, change } = await openJobs(t);
  // The digest needn't fit: when a job has `content`, that is unpacked and no file is looked up.
  // The saved plans stay in the preparation, as `packed` has no `versions`.
  await change(id, {
    ...product,
    preparation: { ...preparation, operation_plan, requests },
    packed_parts: { digest: 'a'.repeat(64), content: pack(packed) },
  });
  assert.deepEqual(get(id), product);

  await save(id, product);
  assert.deepEqual(Object.keys(stored(id).packed_parts ?? {}), ['digest']);
  assert.deepEqual((await openJobs(t, folder)).get(id), product);
});

test('a product whose parts are lost or damaged is refused and stays as it is, and others open', async t => {
  const first = plannedProduct();
  const second = { ...plannedProduct(), id: 'b'.repeat(64) };
  const { folder, parts, save, close } = await openJobs(t);
  await save(first.id, first);
  // Read before the second product is saved, while the only file is that of the first.
  const [name = ''] = readdirSync(parts);
  const file = join(parts, name);
  // Files go by the digest of their content, without the product's id. With equal titles both
  // products would share one file, and the damage would hit both.
  Object.assign(second.preparation?.operation_plan?.adopted ?? {}, { title: '衣物收纳箱' });
  await save(second.id, second);
  await close();

  const bytes = readFileSync(file);
  const faults = [
    () => renameSync(file, `${file}.lost`),
    () => writeFileSync(file, bytes.subarray(0, -1)),
    () =>
      writeFileSync(file, readFileSync(join(parts, readdirSync(parts).find(other => other !== name) ?? ''))),
  ];
  for (const damage of faults) {
    damage();
    // Opened anew for each fault, because parts in memory would hide the damage.
    const { get, stored, save, close } = await openJobs(t, folder);
    const before = stored(first.id);
    assert.throws(() => get(first.id), { message: new RegExp(`^准备记录结构无效.*备份.*${name}`) });
    assert.deepEqual(get(second.id), second);
    await save(second.id, second);
    assert.equal(stored(first.id), before);
    await close();
  }
  writeFileSync(file, bytes);
  assert.deepEqual((await openJobs(t, folder)).get(first.id), first);
});

test('a change waits while another program blocks the parts: a model may have been paid for what it stores', async t => {
  const product = plannedProduct();
  const { id } = product;
  const { folder, save } = await openJobs(t);
  await save(id, product);
  // A new opening has nothing in memory, so the change really has to wait for the file.
  const { get, inTurn } = await openJobs(t, folder);
  let refusals = 3;
  // Refuses at 3, 2 and 1, and lets the file through from 0 on.
  blockFile(t, '.json.br', () => refusals-- > 0);
  await inTurn(id, save => save({ ...get(id), stage: '已生成' }));
  assert.deepEqual(get(id), { ...product, stage: '已生成' });
});

test('a start removes the parts that no product has any more, and nothing else', async t => {
  const product = plannedProduct();
  const { id } = product;
  const { folder, parts, save, all } = await openJobs(t);
  await save(id, product);
  const renamed = structuredClone(product);
  Object.assign(renamed.preparation?.operation_plan?.adopted ?? {}, { title: '新标题' });
  await save(id, renamed);
  const [before = ''] = readdirSync(parts);
  writeFileSync(join(parts, `${before}.01234567-89ab-cdef-0123-456789abcdef.tmp`), '');
  writeFileSync(join(parts, '我的备份.json.br'), '');

  // The seller has moved the file with the jobs away.
  await removeUnnamedParts(folder, []);
  // Two versions of the parts, the temporary file and the seller's backup. An empty list of jobs
  // must not count as a reason to remove them.
  assert.equal(readdirSync(parts).length, 4);
  await removeUnnamedParts(folder, all());
  // The parts of the renamed product and the seller's backup.
  assert.equal(readdirSync(parts).length, 2);
  assert.ok(readdirSync(parts).includes('我的备份.json.br'));
  assert.deepEqual((await openJobs(t, folder)).get(id), renamed);
});

test('with an earlier file of jobs in place, a start removes no parts: the seller may bring the newest one back', async t => {
  const [product, other] = [plannedProduct(), { ...plannedProduct(), id: 'b'.repeat(64) }];
  Object.assign(other.preparation?.operation_plan?.adopted ?? {}, { title: '衣物收纳箱' });
  const { folder, save, all } = await openJobs(t);
  await save(product.id, product);
  await save(other.id, other);
  const earlier = all();
  const renamed = structuredClone(product);
  Object.assign(renamed.preparation?.operation_plan?.adopted ?? {}, { title: '新标题' });
  await save(product.id, renamed);
  await removeUnnamedParts(folder, all());

  // `earlier` names parts that the removal above took away, and doesn't name the newest ones.
  // Those must stay.
  await removeUnnamedParts(folder, earlier);
  assert.deepEqual((await openJobs(t, folder)).get(product.id), renamed);
});

test('the same holds when the earlier file of jobs still has all its parts', async t => {
  const product = plannedProduct();
  const { folder, save, all } = await openJobs(t);
  await save(product.id, product);
  const earlier = all();
  const renamed = structuredClone(product);
  Object.assign(renamed.preparation?.operation_plan?.adopted ?? {}, { title: '新标题' });
  await save(product.id, renamed);
  // One day back, in milliseconds. The newest parts are then younger than the journal, as when an
  // earlier file is put back.
  const yesterday = new Date(Date.now() - 86_400_000);
  utimesSync(join(folder, `${JOBS_FILE}.journal`), yesterday, yesterday);

  await removeUnnamedParts(folder, earlier);
  assert.deepEqual((await openJobs(t, folder)).get(product.id), renamed);
});

test('parts that are removed while the program runs are written again with the next change', async t => {
  const product = plannedProduct();
  const { id } = product;
  const { folder, parts, get, save } = await openJobs(t);
  await save(id, product);
  rmSync(parts, { recursive: true });
  const renamed = structuredClone(get(id));
  Object.assign(renamed.preparation ?? {}, { name: '新名称' });
  // The digest is unchanged, but the file is gone, so the parts are written from memory instead of
  // being passed over.
  await save(id, renamed);
  assert.deepEqual((await openJobs(t, folder)).get(id), renamed);
});
