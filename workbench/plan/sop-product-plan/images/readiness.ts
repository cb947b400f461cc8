/*
 * Decides from the execution policy whether images are wanted, and if so, what still blocks them.
 * The policy is read in steps: no policy, no clear decision and images switched off each return
 * early, before the images are looked at. Otherwise the channel and the chosen types are checked,
 * and imagePoints judges the planned images of these types. The result carries the blocking items
 * together with a summary of the choice and the counts.
 */
import { hasOneclickImages } from '../../../../contract/images/oneclick-adoption.ts';
import {
  type ExecutionPolicy,
  ORDERED_IMAGE_TYPES,
  type OrderedImageType,
  type ProductPlan,
} from '../../../../contract/products/plan.ts';
import type { ReadinessResult } from '../../../../contract/products/plan-readiness.ts';
import type { PlannedProduct } from '../../../../images/plans/planned-product.ts';
import { blockingItems, type Point, readinessOf } from '../blocking-items.ts';
import { imagePoints, orderedType } from './faulty-images.ts';

/** The id of a channel is a part of a file's name. */
const PROFILE_ID = /^[\w-]{1,100}$/;

/** Whether the images that the plan's policy asks for can be made. `sources` are the photos that they are made from. */
export function imageReadiness(
  plan: ProductPlan,
  { preparation, form, sources }: Pick<PlannedProduct, 'preparation' | 'form' | 'sources'>,
): ReadinessResult {
  const policy = plan.execution_policy;
  // A plan without a policy gets a message and no blocking items, unlike a policy that leaves the
  // decision open.
  if (!policy) return readinessOf([], {}, ['图片执行策略尚未确定；正式执行前须明确是否生产图片及所选类型']);
  const image_generation = policy.ai_image_generation;
  // Only a real boolean counts as a decision, so a missing value isn't mistaken for images being
  // switched off.
  if (typeof image_generation !== 'boolean') return readinessOf(blockingItems('images', [UNDECIDED]));
  if (!image_generation) return readinessOf([], { image_generation });

  const image_types = chosenTypes(policy);
  // Worked out before the types are checked, so that a missing channel is reported along with
  // whatever else is wrong.
  const channel = blockingItems('images', [channelPoint(policy)]);
  if (!image_types)
    return readinessOf([...channel, ...blockingItems('images', [NO_TYPES])], { image_generation });

  const { images = [] } = plan;
  // Facts and SKUs may be absent from the product; the checks then get empty lists.
  const context = {
    facts: preparation.facts ?? [],
    skus: form.skus ?? [],
    sources,
    has_main_images: hasOneclickImages(preparation),
  };
  const items = blockingItems('images', imagePoints(plan, image_types, context));
  // The planned count covers the chosen types alone, with marketing images counted apart from
  // other main ones.
  return readinessOf([...channel, ...items], {
    image_generation,
    image_types,
    source_image_count: sources.length,
    planned_image_count: images.filter(image => image_types.includes(orderedType(image))).length,
  });
}

const UNDECIDED: Point = [
  'image_policy_invalid',
  'execution_policy.ai_image_generation',
  'AI图片生产开关未明确',
  '明确本次是否启用AI图片生产',
];

const NO_TYPES: Point = [
  'image_types_invalid',
  'execution_policy.image_types',
  '还没有选择要生成的图片类型',
  '请选择要生成的图片类型',
];

function channelPoint({ image_profile_id: id }: ExecutionPolicy): Point {
  // The third entry is false when the id is well-formed. It isn't checked here whether such a
  // channel exists.
  return [
    'image_profile_missing',
    'execution_policy.image_profile_id',
    !(typeof id === 'string' && PROFILE_ID.test(id)) && '本次图片渠道未明确',
    '请选择图片渠道',
  ];
}

function chosenTypes({ image_types: types }: ExecutionPolicy): OrderedImageType[] | undefined {
  // The list has to be filled, without repeats and made of known types: ['main', 'main'] has two
  // entries but one distinct type, so it is invalid.
  const isValid =
    Array.isArray(types) &&
    types.length > 0 &&
    new Set(types).size === types.length &&
    types.every(type => ORDERED_IMAGE_TYPES.includes(type));
  return isValid ? [...types] : undefined;
}
