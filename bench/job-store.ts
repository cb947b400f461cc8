import { mkdtemp, open, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as pause } from 'node:timers/promises';
import type { ListingJob } from '../contract/products/listing-jobs.ts';
import type { ProductFact } from '../contract/products/preparation.ts';
import { type JobStore, openJobStore } from '../host/sop-api/job-store.ts';
import { textDigest } from '../platform/digest.ts';
import { medianRatio } from './median-ratio.ts';

const JOBS = 400;
const CHANGES = 41;
/** A merge of the whole store takes about as long as all changes together. */
const BETWEEN_CHANGES_MS = 30;

/** One change until it is safely on disk, against plainly writing and flushing that job's bytes. */
export function jobStoreFigure(): Promise<number> {
  return withFullStore(async file => {
    const store = await openJobStore(file);
    const bytes = Buffer.from(JSON.stringify(largeJob(0), null, 2));
    const writePlainly = () =>
      timed(async () => {
        await using plain = await open(`${file}.plain`, 'w');
        await plain.write(bytes);
        await plain.sync();
      });
    return await medianRatio(CHANGES, () => timed(changer(store)), writePlainly);
  });
}

/** The longest time for which changes, and the merge of earlier ones, hold up everything else, in milliseconds. */
export function jobStoreStallFigure(): Promise<number> {
  return withFullStore(async file => {
    await changer(await openJobStore(file))();
    const change = changer(await openJobStore(file));
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    for (let made = 0; made < CHANGES; made += 1) {
      await change();
      await pause(BETWEEN_CHANGES_MS);
    }
    delay.disable();
    return delay.max / 1e6;
  });
}

async function withFullStore(measure: (file: string) => Promise<number>): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'job-store-'));
  try {
    const file = join(folder, 'jobs.json');
    const jobs = Array.from({ length: JOBS }, (_, index) => largeJob(index));
    await writeFile(file, JSON.stringify(Object.fromEntries(jobs.map(job => [job.id, job])), null, 2));
    return await measure(file);
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Changes one job after the other. */
function changer(store: JobStore): () => Promise<void> {
  let changes = 0;
  return async () => {
    const job = store.readAll()[changes % JOBS] as ListingJob;
    changes += 1;
    await store.write({ ...job, stage: `第 ${changes} 次修改` });
  };
}

async function timed(work: () => Promise<void>): Promise<number> {
  const began = performance.now();
  await work();
  return performance.now() - began;
}

/** 250 KB of many small records, as a prepared product has them. With fewer facts it is smaller. */
export function largeJob(index: number, factCount = 1200): ListingJob {
  const external_request_id = `bench-${index}`;
  const facts = Array.from(
    { length: factCount },
    (_, fact): ProductFact => ({
      id: `fact-${1000 + fact}`,
      field: '规格名称',
      value: '加厚陶瓷马克杯 350ml',
      source: '来源表格',
      status: 'confirmed',
    }),
  );
  return {
    id: textDigest(external_request_id),
    external_request_id,
    state: 'editing',
    preparation: { name: '加厚陶瓷马克杯 350ml', revision: 12, status: '待确认', facts },
  };
}
