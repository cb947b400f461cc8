import { truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { ConnectorPlanView } from '../contract/images/making.ts';
import type { SetReview } from '../contract/images/reviews.ts';
import { pathOf } from '../images/connector/image-files.ts';
import type { ConnectorSlot, MadeSlot } from '../images/connector/plan-fields.ts';
import { questionOf } from '../images/connector/reviews/set-review.ts';
import { openPlans } from '../images/connector/stored-plans.ts';
import { fileDigests } from '../platform/digest.ts';
import { replaceFile } from '../platform/files.ts';
import { requestFolder } from '../workbench/preparation/files/job-files.ts';
import { grainy } from './ai-image.ts';
import { type Order, withOrder } from './image-run.ts';

/** With the three images of the product, there are 50. */
const SKUS = 47;
const IMAGE_BYTES = 8 * 1024 * 1024;
const BETWEEN_LOOKS_MS = 2;

let measured: Promise<{ stall: number; memory: number }> | undefined;

/** The longest time for which accepting 50 images of 8 MB holds up everything else, in milliseconds. */
export async function acceptStallFigure(): Promise<number> {
  measured ??= measure();
  return (await measured).stall;
}

/** By how much the memory of the host grows meanwhile, in megabytes. */
export async function acceptMemoryFigure(): Promise<number> {
  measured ??= measure();
  return (await measured).memory;
}

function measure(): Promise<{ stall: number; memory: number }> {
  return withOrder([], async order => {
    const planner = order.open();
    const plan = await planner.plan(await order.orderSkus(SKUS));
    await planner.close();
    await finishByHand(plan, order);
    const connector = order.open();
    const before = process.memoryUsage.rss();
    let most = before;
    const looks = setInterval(() => {
      most = Math.max(most, process.memoryUsage.rss());
    }, BETWEEN_LOOKS_MS);
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    await connector.accept({ plan_id: plan.id, visual_confirmed: true });
    delay.disable();
    clearInterval(looks);
    await connector.close();
    return { stall: delay.max / 1e6, memory: (most - before) / 1024 / 1024 };
  });
}

/**
 * Gives a plan all of its images, as if they had been made and checked. This needs little memory: what is free already when the
 * measuring begins would hide the growth.
 */
async function finishByHand({ id, job_id, request_id }: ConnectorPlanView, order: Order): Promise<void> {
  const plans = await openPlans(join(order.root, 'runtime'));
  const { producer, slots } = plans.read(id);
  await order.route('POST', `preparation-jobs/${job_id}/claim`, { request_id, producer });
  const folder = requestFolder(order.root, job_id, request_id);
  const [square, detail] = [
    await grainy(1024, 1024, 20).png().toBuffer(),
    await grainy(750, 1000, 20).png().toBuffer(),
  ];
  const made: MadeSlot[] = [];
  for (const slot of slots)
    made.push(await withImage(slot, slot.kind === 'detail' ? detail : square, folder));
  await plans.change(id, plan => {
    const question = questionOf({ ...plan, slots: made });
    const passed = { status: 'passed', failed_slot_ids: [] as string[] } as SetReview;
    const at = { id: 'set', status: 'completed', started_at: '', provider_calls_added: 1 } as const;
    return { state: 'ready', slots: made, set_qa: passed, set_qa_attempt: { ...question, ...at } };
  });
  await plans.close();
}

async function withImage(slot: ConnectorSlot, picture: Buffer, folder: string): Promise<MadeSlot> {
  const { id, kind, order, width, height, sku_ids, role, image_type } = slot;
  const path = pathOf(slot);
  const file = join(folder, path);
  // What follows a picture in its file changes nothing, but it has to be read.
  await replaceFile(file, [picture, id]);
  await truncate(file, IMAGE_BYTES);
  const [sha256 = ''] = await fileDigests([file]);
  return {
    ...slot,
    state: 'completed',
    asset: { kind, order, path, sha256, width, height, ...(kind === 'sku' && { sku_ids }) },
    review: {
      passed: true,
      anchor_verified: true,
      asset_sha256: sha256,
      checks: { issues: [] },
      at: '',
      observed: [{ observed_role_id: role, observed_image_type: image_type }],
    },
  };
}
