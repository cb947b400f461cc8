import type { ImageChannel } from '../../../contract/images/channels.ts';
import type { ExecutionPolicy } from '../../../contract/products/plan.ts';
import { ask } from '../../kit/actions/index.ts';
import { areBeingMade, areMadeHere, PAID_IMAGES_STAY } from '../image-progress.ts';
import { type ImageSource, imageOrder, policyFor } from '../image-source.ts';
import { usualChannel } from '../usable-channels.ts';
import type { Editor } from './editor.ts';
import { choosePolicy, POLICY_PLACE, policyProblem } from './publishing-settings.ts';

/** Without the seller on the page of the listing, a channel has to be chosen before images can be made. */
export function withImagesFrom(
  source: ImageSource,
  policy: ExecutionPolicy,
  channel?: Pick<ImageChannel, 'id'>,
): ExecutionPolicy {
  const { image_profile_id = channel?.id } = policy;
  const chosen = policyFor(source, policy);
  return source === 'made' ? { ...chosen, ai_image_generation: true, image_profile_id } : chosen;
}

/** Why the seller can't choose here any more where the images come from. Empty when they can. */
export function whySourceIsFixed({ job, state }: Editor): string {
  if (!state.work && !state.editable) return '商品已开始上架，图片不能再换';
  if (imageOrder(job)?.state === 'completed') return '图片已经做好，放进了商品';
  if (!areBeingMade(job)) return '';
  return areMadeHere(job)
    ? '图片正在制作。要换成照片，请先到“商品图片”暂停'
    : '图片正在制作。要换成照片，请到商品填写页点“改用自己的图”';
}

function wereBegunHere(job: Editor['job']): boolean {
  return imageOrder(job)?.state === 'claimed' && areMadeHere(job);
}

/** Before the adoption, it is only saved. After that, the listing gets other images, so the plan is adopted anew. */
export async function chooseImageSource(
  { product, job, facts, channels, open }: Editor,
  source: ImageSource,
): Promise<void> {
  const { policy } = facts;
  const execution_policy = policy.auto_task_generation
    ? withImagesFrom(source, policy, usualChannel(job, channels))
    : policyFor(source, policy);
  // The channel is chosen there.
  if (policyProblem(execution_policy)) open('check');
  if (!facts.isAdopted) return choosePolicy(product, execution_policy);
  const agreed = await ask({
    title: source === 'made' ? '改用AI图片？' : '改用商品照片？',
    content: `方案会按现在的内容重新采用。${
      source === 'made'
        ? '照片从商品里撤下，图片做好后才能发布。做图前会再问费用。'
        : `照片会放进商品，用作主图、详情图和SKU图。${wereBegunHere(job) ? PAID_IMAGES_STAY : ''}`
    }你自己添加的图片都保留。`,
    okText: '重新采用',
    cancelText: '返回',
  });
  if (!agreed) return;
  const options = { place: POLICY_PLACE, work: '正在重新采用方案' };
  const { adopted_version: version, adopted_rule_hits: hits = [] } = facts.record;
  const confirmed_rule_hits = hits.map(({ id }) => id);
  if (version?.product_plan_only)
    await product.act('sop.preparation_listing_prepare', { execution_policy, confirmed_rule_hits }, options);
  else
    await product.act(
      'sop.preparation_plan_adopt',
      { execution_policy, confirmed_rule_hits, defer_production: true },
      options,
    );
}
