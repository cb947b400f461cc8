import type { MissingInput } from '../../../contract/images/oneclick-set.ts';
import { hasUsableUsageFact } from '../../../images/oneclick/usage-facts.ts';
import type { OneclickProduct } from './input.ts';

/** What the seller has to settle before these images can be made. */
export function oneclickMissingInputs({ preparation, form, source_images }: OneclickProduct): MissingInput[] {
  const { facts, options, copy_info } = preparation;
  const { appearance, relations, purposes_confirmed, sku_candidates = [] } = options.image_intake ?? {};
  const { skus = [] } = form;
  const { title, selling_points } = copy_info?.skills ?? {};
  const confirmed = new Set(sku_candidates.flatMap(({ id, confirmed }) => (confirmed ? id : [])));

  const inputs: [isSettled: unknown, label: string, target: MissingInput['target']][] = [
    [source_images.some(({ role }) => role === 'product_primary'), '实物主照片', 'plan-basic'],
    [facts.length > 0 && facts.every(({ status }) => status === 'confirmed'), '商品事实确认', 'plan-basic'],
    [hasUsableUsageFact(facts), '商品用途（在商品事实里写“用途”，例如“收纳换季衣物”）', 'plan-basic'],
    // Without any, there is nothing to confirm with the photos.
    [skus.length > 0, 'SKU资料确认', 'plan-basic'],
    [skus.every(({ id }) => confirmed.has(id)), 'SKU资料确认', 'plan-images'],
    [purposes_confirmed, '图片用途确认', 'plan-images'],
    [appearance?.confirmed && appearance.value, '外观描述确认', 'plan-images'],
    // A single photo has none. Then the seller confirms an empty list.
    [relations?.confirmed && relations.value, '照片大小关系确认', 'plan-images'],
    [title?.completed && selling_points?.completed, '已采用标题和卖点', 'plan-copy'],
  ];
  return inputs.flatMap(([isSettled, label, target]) => (isSettled ? [] : { label, target }));
}
