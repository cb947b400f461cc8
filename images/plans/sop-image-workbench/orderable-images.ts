import { type ImageSlot, isWaiting, KIND_NAMES } from '../../../contract/images/planned-image.ts';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import { refuse } from '../../../platform/refusal.ts';
import { numbered } from '../../design/sop-image-content-v2/index.ts';
import { contractWithout } from './removed-images.ts';
import { withDetailItems } from './summary.ts';

type Suite = Pick<ProductPlan, 'images' | 'count_contract' | 'detail_plan' | 'image_system_version'>;

/** The images that an order is without. Designed ones don't need each other, so those that wait are made later. */
export function leftOutImages({
  images = [],
  image_system_version,
}: Pick<Suite, 'images' | 'image_system_version'>): ImageSlot[] {
  return image_system_version === 2 ? images.filter(isWaiting) : [];
}

/** The plan with the images that can be made now. Fails when no listing could be made with them. */
export function orderableImages<Plan extends Suite>(plan: Plan): Plan {
  const { images = [], count_contract } = plan;
  const waiting = leftOutImages(plan);
  if (waiting.length === 0) return plan;
  const ready = images.filter(image => !waiting.includes(image));
  for (const needed of ['main', 'detail'] as const) {
    const lacking = waiting.find(({ kind }) => kind === needed);
    if (lacking && !ready.some(({ kind }) => kind === needed))
      throw refuse(
        `还没有可以制作的${KIND_NAMES[needed]}，请先补充资料：${lacking.needs_processing || '这张图片缺少照片'}`,
      );
  }
  const made: Suite = {
    images: numbered(ready),
    ...(count_contract && { count_contract: contractWithout(count_contract, waiting) }),
  };
  return withDetailItems({ ...plan, ...made });
}
