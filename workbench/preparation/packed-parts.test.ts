import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ImageDraft, NamedImagePlan } from '../../contract/image-plans.ts';
import type { ImageSlot } from '../../contract/image-suite.ts';
import type { ListingJob } from '../../contract/jobs.ts';
import { openRecordStore } from '../../platform/record-store.ts';
import { withWholeProducts } from './packed-parts.ts';
import { readyProduct } from './test-product.ts';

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
  t.after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  const store = await openRecordStore<ListingJob>(join(folder, 'jobs.json'), { name: '', precaution: '' });
  const stored = (id: string) => store.read(id) as ListingJob;
  async function change(id: string, changes: Partial<ListingJob>): Promise<ListingJob> {
    await store.write({ ...stored(id), ...changes });
    return stored(id);
  }
  const jobs = withWholeProducts({
    get: stored,
    find: store.read,
    inTurn: (id, work) => work(changes => change(id, changes)),
  });
  const save = (id: string, changes: Partial<ListingJob>) => jobs.inTurn(id, save => save(changes));
  return { folder, get: jobs.get, save, stored, change };
}

test('a product with many images takes little room, and is whole for all who work on it', async t => {
  const product = plannedProduct();
  const { id } = product;
  const { folder, get, save, stored } = await openJobs(t);
  assert.deepEqual(await save(id, product), product);
  const size = JSON.stringify(stored(id)).length;
  assert.ok(size < 20_000, `${size}`);
  assert.equal(stored(id).preparation?.operation_plan?.state, '已采用方案');
  assert.deepEqual((await openJobs(t, folder)).get(id), product);

  const withoutPlan = structuredClone(get(id));
  Object.assign(withoutPlan.preparation ?? {}, {
    operation_plan: { revision: 3 },
    requests: {},
    image_plans: [],
  });
  await save(id, withoutPlan);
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
  await change(id, {
    preparation: { ...preparation, operation_plan: { ...preparation?.operation_plan, execution_status } },
  });
  Object.assign(renamed.preparation?.operation_plan ?? {}, { execution_status });
  assert.deepEqual(get(id), renamed);
  assert.equal(stored(id).packed_parts, packed_parts);
});
