import { mkdtemp, open, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { ListingJob } from '../contract/jobs.ts';
import { openJobStore } from '../host/sop-api/job-store.ts';
import { textDigest } from '../platform/digest.ts';
import { medianRatio } from './median-ratio.ts';

const JOBS = 400;
const CHANGES = 41;

interface FullStore {
  folder: string;
  /** Changes the next job and answers how long it took until it was safely on disk. */
  change(): Promise<number>;
}

/** One change until it is safely on disk, against plainly writing and flushing the same bytes. */
export function jobStoreFigure(): Promise<number> {
  return withFullStore(async ({ folder, change }) => {
    const bytes = await readFile(join(folder, 'jobs.json'));
    const writePlainly = async () => {
      const began = performance.now();
      const file = await open(join(folder, 'plain.json'), 'w');
      await file.write(bytes);
      await file.sync();
      await file.close();
      return performance.now() - began;
    };
    return await medianRatio(CHANGES, change, writePlainly);
  });
}

/** The longest time for which changes hold up everything else, in milliseconds. */
export function jobStoreStallFigure(): Promise<number> {
  return withFullStore(async ({ change }) => {
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    for (let made = 0; made < CHANGES; made += 1) await change();
    delay.disable();
    return delay.max / 1e6;
  });
}

async function withFullStore(measure: (store: FullStore) => Promise<number>): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'job-store-'));
  try {
    const store = await openJobStore(join(folder, 'jobs.json'));
    await Promise.all(Array.from({ length: JOBS }, (_, index) => store.write(largeJob(index))));
    // What making the jobs, and the figures before, left in the memory is no part of a change.
    setFlagsFromString('--expose-gc');
    runInNewContext('gc')();

    let changes = 0;
    const change = async () => {
      const job = store.readAll()[changes % JOBS] as ListingJob;
      changes += 1;
      const began = performance.now();
      await store.write({ ...job, stage: `第 ${changes} 次修改` });
      return performance.now() - began;
    };
    return await measure({ folder, change });
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** 250 KB of many small records, as a prepared product has them. */
function largeJob(index: number): ListingJob {
  const external_request_id = `bench-${index}`;
  const rows = Array.from({ length: 1200 }, (_, row) => ({
    code: `SKU-${1000 + row}`,
    name: '加厚陶瓷马克杯 350ml',
    price: 1990,
    stock: 200,
    images: ['主图/1.png'],
  }));
  return {
    id: textDigest(external_request_id),
    external_request_id,
    state: 'editing',
    preparation: { rows },
  };
}
