import type { AcceptanceTexts } from '../../../../contract/images/decisions.ts';
import type { ConnectorPlanView } from '../../../../contract/images/making.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { STEP_LIMIT } from '../../../kit/time-limit.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { readPlans } from '../production.ts';
import { takeStep } from '../step-under-way.ts';

/** Copying many images takes long on some computers. The next click then waits for the same work. */
const ACCEPTANCE_LIMIT = { ...STEP_LIMIT, unanswered: '软件没有回应，结果未知：图片可能已经放进商品' };

/** Puts the finished images into the listing. `texts` are only needed when nobody has designed them. */
export function acceptImages(
  product: OpenProduct,
  { id: plan_id }: ConnectorPlanView,
  texts?: AcceptanceTexts,
): Promise<void> {
  return takeStep(product, 'accepting', async () => {
    await product.saveEdits();
    const wish = { plan_id, visual_confirmed: true, ...texts } as const;
    await invokeInBackground('sop.image_accept', wish, ACCEPTANCE_LIMIT).catch(async failure => {
      // Only the answer may have been lost.
      const plans = await readPlans(product.id);
      if (plans.find(({ id }) => id === plan_id)?.state !== 'accepted') throw failure;
    });
    // What they wanted made again is in the listing now.
    product.keepInput({ rejected_images: undefined, acceptance: undefined });
    await product.read();
  });
}
