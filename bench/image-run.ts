/*
 * Measures how fast the store saves a change to a plan, and how long a whole image run blocks the
 * event loop. Both figures work on an order from withOrder, which also cleans up after it and
 * serves the benchmark for accepting images. The first fills the store with copies of one real
 * plan, the second runs a real plan to its end against an image service in another process.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { appendFile, mkdir, mkdtemp, open, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { fileURLToPath } from 'node:url';
import type { ConnectorPlan } from '../images/connector/plan-fields.ts';
import { openPlans } from '../images/connector/stored-plans.ts';
import { orderImages } from '../images/connector/test-images.ts';
import { enter } from '../tests/setup/local-hosts.ts';
import { grainy } from './ai-image.ts';
import { medianRatio } from './median-ratio.ts';

const SERVICE = fileURLToPath(new URL('./image-service.ts', import.meta.url));
const PLANS = 50;
const SLOTS = 40;
const CHANGES = 41;
/** The product has three small photos as well. */
const PHOTOS = 27;
const PHOTO_BYTES = 20 * 1024 * 1024;

/** One image's change until it is safely on disk, against plainly writing and flushing the bytes of its plan. */
export function planStoreFigure(): Promise<number> {
  return withOrder([], async ({ open: openConnector, wish, root }) => {
    const connector = openConnector();
    const { id } = await connector.plan(wish);
    // The connector is closed before its store is opened directly below.
    await connector.close();
    const state = join(root, 'runtime');
    const plans = await openPlans(state);
    const large = withSlots(plans.read(id));
    for (let plan = 0; plan < PLANS; plan += 1) await plans.add({ ...large, id: `plan-${plan}` });
    // Serialized before the timing, so the plain side pays only for writing and flushing.
    const bytes = Buffer.from(JSON.stringify(large, null, 2));
    const file = join(state, 'plain.json');
    let changes = 0;
    const change = () => {
      // Spreads the changes over plans and slots: change 1 goes to plan-1 and slot-1, change 41 to
      // plan-41 and slot-1, change 50 to plan-0 and slot-10.
      changes += 1;
      return plans.changeSlot(`plan-${changes % PLANS}`, `slot-${changes % SLOTS}`, {
        state: 'submitting',
        error: `第 ${changes} 次修改`,
      });
    };
    const writePlainly = async () => {
      await using plain = await open(file, 'w');
      await plain.write(bytes);
      await plain.sync();
    };
    const ratio = await medianRatio(CHANGES, timed(change), timed(writePlainly));
    await plans.close();
    return ratio;
  });
}

/** The longest time for which a run holds up everything else while it checks 30 photos of 20 MB, in milliseconds. */
export async function imageRunStallFigure(): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'image-run-'));
  const service = fork(SERVICE);
  const [environment] = await once(service, 'message');
  const leave = enter(environment);
  try {
    return await withOrder(await largePhotos(folder), async ({ open: openConnector, wish, finish }) => {
      const connector = openConnector();
      const plan = await connector.plan(wish);
      // Planning is over by now, so only the run itself is measured.
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      const { state, error } = await finish(connector, plan);
      delay.disable();
      await connector.close();
      // A run that stops early has done less work, and its short stall would mean nothing.
      if (state !== 'ready') throw new Error(`The run has ended ${state}: ${error}`);
      return delay.max / 1e6;
    });
  } finally {
    leave();
    service.kill();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

export type Order = Awaited<ReturnType<typeof orderImages>>;

export async function withOrder<T>(photos: string[], measure: (order: Order) => Promise<T>): Promise<T> {
  // Stands in for the test context that orderImages expects: what it registers with after is
  // collected here. It runs in the same order once the measurement has ended, even if that or the
  // ordering itself fails.
  const ends: (() => unknown)[] = [];
  try {
    return await measure(
      await orderImages({ after: end => void ends.push(end as () => unknown) }, { photos }),
    );
  } finally {
    for (const end of ends) await end();
  }
}

function withSlots(plan: ConnectorPlan): ConnectorPlan {
  // Repeats the real slots under new ids. With three of them, slot-4 is a copy of the second. The
  // plan needs at least one, or the copies would hold nothing but an id.
  const slots = Array.from({ length: SLOTS }, (_, place) => {
    return {
      ...plan.slots[place % plan.slots.length],
      id: `slot-${place}`,
    } as ConnectorPlan['slots'][number];
  });
  return { ...plan, slots };
}

/** What follows a picture in its file changes nothing, but it has to be read. */
async function largePhotos(folder: string): Promise<string[]> {
  await mkdir(folder, { recursive: true });
  const photo = await grainy(4000, 3000, 40).jpeg({ quality: 90 }).toBuffer();
  return Promise.all(
    Array.from({ length: PHOTOS }, async (_, place) => {
      const file = join(folder, `${place}.jpg`);
      await writeFile(file, photo);
      // Filling with the place makes each file different, although all start with the same JPEG.
      // The JPEG must not exceed 20 MB, or the length would be negative and alloc would throw.
      await appendFile(file, Buffer.alloc(PHOTO_BYTES - photo.length, place));
      return file;
    }),
  );
}

function timed(work: () => Promise<unknown>): () => Promise<number> {
  return async () => {
    const began = performance.now();
    await work();
    return performance.now() - began;
  };
}
