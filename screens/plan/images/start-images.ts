import type { PayloadOf } from '../../../contract/commands/index.ts';
import { type ChannelIdentity, isSameChannel } from '../../../contract/images/channels.ts';
import type { ExtraRetry, RejectedSlot } from '../../../contract/images/decisions.ts';
import { areDesigned } from '../../../contract/images/drawn-images.ts';
import type { ConnectorPlanView } from '../../../contract/images/making.ts';
import { withParts } from '../../../contract/images/painted-parts.ts';
import { plannedImages } from '../../../contract/images/plan-draft.ts';
import { sellerText } from '../../../contract/seller-texts/index.ts';
import { ask } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { NO_LIMIT, STEP_LIMIT } from '../../kit/time-limit.ts';
import { placeOfWord } from '../forbidden-word-texts.ts';
import { imageOrder } from '../image-source.ts';
import type { OpenProduct, PlannedJob } from '../open-product/index.ts';
import { finishBasics } from '../sections/basic/finish-basics.ts';
import { DESIGNED, draftContent, SUITE_PLACE, saveDraft } from './edit-planned-images.ts';
import { isOrderCurrent } from './order-still-fits.ts';
import { placeOf, takeStep } from './step-under-way.ts';

/**
 * Orders the planned images, and has them made when the seller agrees to the costs. Each step can be repeated: after an
 * interruption, the next click goes on from where it stands.
 */
export function startImages(product: OpenProduct, channel: ChannelIdentity): Promise<void> {
  return takeStep(product, 'ordering', async goOn => {
    const request_id = await orderImages(product, channel);
    if (!request_id) return;
    const wish = { id: product.id, request_id, profile_id: channel.id };
    const plan = await invokeInBackground('sop.image_plan', wish, STEP_LIMIT);
    // The page says what is missing, or leads to the open request that an earlier order has left for the same image.
    if (plan.state === 'needs_review' || plan.state === 'uncertain') return;
    goOn('asking');
    await run(product, plan);
  });
}

/** Goes on with images whose making was planned or begun. Those that the seller has sent back are made again. */
export function continueImages(
  product: OpenProduct,
  plan: ConnectorPlanView,
  rejected_slots: RejectedSlot[] = [],
): Promise<void> {
  return takeStep(product, 'asking', () => run(product, plan, { rejected_slots }));
}

/** Has an image made once more that has no try left. */
export function tryOnceMore(
  product: OpenProduct,
  plan: ConnectorPlanView,
  image: RejectedSlot,
  place: string,
): Promise<void> {
  const { id: slot_id, asset_sha256, reason: evidence } = image;
  const extra_retry: ExtraRetry = {
    decision_id: crypto.randomUUID(),
    slot_id,
    asset_sha256,
    evidence,
    extra_attempts: 1,
    cost_confirmed: true,
  };
  const take = () => run(product, plan, { rejected_slots: [image], extra_retry });
  return takeStep(product, 'asking', take, place);
}

/** The id of the order. Undefined when the seller has changed their mind, and when it has failed: the page says why. */
async function orderImages(product: OpenProduct, channel: ChannelIdentity): Promise<string | undefined> {
  const { job } = product.state();
  if (job && isOrderCurrent(product.state()) && isOrderedFrom(channel, job)) return imageOrder(job)?.id;
  // Taken over only later, it would change what the paid images were made for.
  if (!(await finishBasics(product, SUITE_PLACE))) return undefined;
  if (!(await saveDraft(product))) return undefined;
  const confirmed_rule_hits = await confirmWords(product);
  if (!confirmed_rule_hits) return undefined;
  const answer = await product.act(
    'sop.preparation_image_workbench',
    {
      operation: 'start',
      profile_id: channel.id,
      confirmed_rule_hits,
      ...(job && areDesigned(plannedImages(job)) && DESIGNED),
      ...draftContent(product.state()),
    },
    { place: SUITE_PLACE, saves: ['image_draft'] },
  );
  return answer?.image_request_id;
}

/** Images are made by the channel that was chosen when they were ordered, as it was then. */
function isOrderedFrom(channel: ChannelIdentity, { preparation }: PlannedJob): boolean {
  const chosen = preparation.operation_plan?.adopted_version?.image_profile;
  return !chosen || isSameChannel(chosen, channel);
}

/** The seller looks at each word that the law forbids. It may have another meaning there. Undefined when they decline. */
async function confirmWords(product: OpenProduct): Promise<string[] | undefined> {
  const place = SUITE_PLACE;
  const read = await product.act('sop.preparation_image_workbench', { operation: 'get' }, { place });
  if (!read) return undefined;
  const { words_to_confirm: words } = read;
  const ids = words.map(({ id }) => id);
  if (words.length === 0) return ids;
  const { job } = product.state();
  const { images } = job ? plannedImages(job) : {};
  const agreed = await ask({
    title: `有 ${words.length} 处违禁词`,
    content: words.map(hit => `${placeOfWord(hit, images)}：“${hit.word}”（${hit.text}）`).join('\n'),
    okText: '仍然使用',
    cancelText: '返回修改',
  });
  return agreed ? ids : undefined;
}

async function run(
  product: OpenProduct,
  { id: plan_id, approval_digest, slots }: ConnectorPlanView,
  again: Pick<PayloadOf<'sop.image_run'>, 'rejected_slots' | 'extra_retry'> = {},
): Promise<void> {
  const wish = { plan_id, approval_digest, ...again };
  // The question stays open for as long as the seller wants.
  const { notice, cancelled } = await invokeInBackground('sop.image_run', wish, NO_LIMIT);
  if (cancelled) return;
  // What was said about single images, such as an answer that was imported, is over.
  for (const slot of withParts(slots)) product.tell(placeOf(slot), null);
  const { rejected_images = [] } = product.state().unsaved;
  // One more try is about a single image. The seller may have sent back others, too.
  const others = again.extra_retry && rejected_images.filter(({ id }) => id !== again.extra_retry?.slot_id);
  product.keepInput({ rejected_images: others?.length ? others : undefined });
  if (!notice) return;
  // The images were ordered anew, because the product has changed.
  await product.read();
  product.tell(SUITE_PLACE, { kind: 'warning', text: sellerText(notice) });
}
