import type { PlanningSource } from '../../../contract/images/planned-image.ts';
import { NeedsReviewError } from '../needs-review.ts';
import { needsReview } from './texts.ts';

/** The photo that shows the whole product. One that the seller has chosen for an image plan counts first. */
export function primaryPhoto(sources: PlanningSource[] = []): PlanningSource {
  const chosen = sources.filter(({ planning_primary }) => planning_primary);
  const candidates = chosen.length > 0 ? chosen : sources.filter(({ role }) => role === 'product_primary');
  const general = candidates.filter(({ sku_ids = [] }) => sku_ids.length === 0);
  const photos = general.length > 0 ? general : candidates;
  if (!photos[0] || photos.length > 1)
    throw new NeedsReviewError('主照片要正好一张，请在“基础资料”设好', 'primary_not_unique', {
      count: photos.length,
    });
  return photos[0];
}

/** The photo for the close-up of a plan that has only one. */
export function closeUpPhoto(sources: PlanningSource[] = []): PlanningSource {
  const photos = sources.filter(({ role }) => role === 'product_detail');
  if (!photos[0] || photos.length > 1)
    throw needsReview(
      'detail_photo_not_unique',
      photos[0] ? '细节照片不止一张，请只保留要做特写的一张' : '请添加一张细节照片',
      { count: photos.length },
    );
  return photos[0];
}
