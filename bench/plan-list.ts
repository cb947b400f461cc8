import { rmSync } from 'node:fs';
import { startService } from '../host/sop-api/test-service.ts';
import { testRoot, writeIn } from '../sidecar/test-process.ts';
import { largeJob } from './job-store.ts';
import { medianRatio } from './median-ratio.ts';

const PRODUCTS = 400;
const CHANGES = 41;
/** A product with so many has 2 KB. */
const FEW_FACTS = 10;

/** The list of 400 products of 250 KB as a page gets it, in KB. */
export async function planListSizeFigure(): Promise<number> {
  const { rows, end } = await openProducts();
  const list = await rows();
  await end();
  return Buffer.byteLength(JSON.stringify(list)) / 1024;
}

/** The time to read the list after one of 400 products of 250 KB has changed ÷ the same with products of 2 KB. */
export async function planListFigure(): Promise<number> {
  const [large, small] = [await openProducts(), await openProducts(FEW_FACTS)];
  const read =
    ({ change, rows }: typeof large) =>
    async () => {
      await change();
      const began = performance.now();
      await rows();
      return performance.now() - began;
    };
  const ratio = await medianRatio(CHANGES, read(large), read(small));
  await Promise.all([large.end(), small.end()]);
  return ratio;
}

async function openProducts(factCount?: number) {
  const root = testRoot();
  const drafts = await createDrafts(root);
  const jobs = drafts.map((builder_id, index) => ({ ...largeJob(index, factCount), builder_id }));
  writeIn(root, 'runtime/sop-api/jobs.json', Object.fromEntries(jobs.map(job => [job.id, job])));
  const { service, end } = await startService(root);
  let changes = 0;
  return {
    rows: service.rows,
    async change(): Promise<void> {
      const { id = '' } = jobs[changes % PRODUCTS] ?? {};
      changes += 1;
      await service.inTurn(id, save => save({ stage: `第 ${changes} 次修改` }));
    },
    async end(): Promise<void> {
      await end();
      rmSync(root, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Each product has a draft with a title. */
async function createDrafts(root: string): Promise<string[]> {
  const { invoke, end } = await startService(root);
  const ids: string[] = [];
  while (ids.length < PRODUCTS) {
    const { id, revision, form } = await invoke('builder.create', {});
    const title = `加厚陶瓷马克杯家用大容量水杯带盖带勺 ${ids.length}`;
    await invoke('builder.save', { id, revision, form: { ...form, title } });
    ids.push(id);
  }
  await end();
  return ids;
}
