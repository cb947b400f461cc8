import { invokeInBackground } from '../../kit/command.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { failureOutcome } from '../open-product/outcomes.ts';
import { SUITE_PLACE } from './edit-planned-images.ts';
import { readPlans } from './production.ts';

/** Most images take less. The others may take five minutes, and nobody should have to wait that long for an answer. */
const PATIENCE_MS = 30_000;
const READ_MS = 1000;
/** What the seller reads then. */
export const STILL_MADE =
  '有一张图片还在制作，做完后自动停止。请过几分钟再点“改用自己的图”，做好的图片都会保留';

/** Pauses the images of a product, and waits for the one that is under way. Fails when that takes long. */
export async function stopImages(id: string): Promise<void> {
  const deadline = Date.now() + PATIENCE_MS;
  const working = async () => (await readPlans(id)).filter(({ state }) => state === 'working');
  for (const { id: plan_id } of await working())
    await invokeInBackground('sop.image_pause', { plan_id }, READ_LIMIT);
  while ((await working()).length > 0) {
    if (Date.now() >= deadline) throw new Error(STILL_MADE);
    await new Promise(resolve => setTimeout(resolve, READ_MS));
  }
}

/** The image that is under way is still finished. */
export async function pausePlan(product: OpenProduct, plan_id: string): Promise<void> {
  product.tell(SUITE_PLACE, null);
  await invokeInBackground('sop.image_pause', { plan_id }, READ_LIMIT).catch(failure =>
    product.tell(SUITE_PLACE, failureOutcome(failure)),
  );
}
