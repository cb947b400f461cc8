import { randomUUID } from 'node:crypto';
import { isDrawnHere } from '../../contract/images/costs.ts';
import { partsOf } from '../../contract/images/painted-parts.ts';
import { ABOUT_IMAGE, type ConnectorAttempt, type ImageAsset } from '../../contract/images/production.ts';
import { leavesDoubt } from '../../contract/phrases.ts';
import type { ProductionInput, ProductionRequest } from '../../contract/products/orders.ts';
import { bytesDigest, currentDigest, writtenDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { insideFolder, readLimited, replaceFile } from '../../platform/files.ts';
import { type ImageSize, nativeImage } from '../../platform/images.ts';
import { refuse } from '../../platform/refusal.ts';
import { sourceImages } from '../../skus/photos/sop-source-images.ts';
import { VERSION } from '../design/sop-image-prompt-orchestrator/index.ts';
import { LARGEST } from '../providers/bounded-body.ts';
import type {
  GenerationResult,
  ImageRequest,
  RequestOutcome,
} from '../providers/multi-link-image-provider/request.ts';
import { ProviderError } from '../providers/provider-error.ts';
import { drawSlotImage, type Made } from './draw-image.ts';
import { fileName, ORIGINALS, pathOf } from './image-files.ts';
import {
  type ConnectorPlan,
  type ConnectorSlot,
  hasPassed,
  isPaidHere,
  isPart,
  plannedImage,
} from './plan-record.ts';
import { numberOf } from './problem-texts.ts';
import { promptsFor } from './prompts.ts';
import { recordProviderDiagnostic } from './provider-diagnostic.ts';
import { providerCategory } from './provider-text.ts';
import { type Connector, isStopping } from './surroundings.ts';

/** How far the proportions of a picture may be from those that were asked for. */
const RATIO_TOLERANCE = 0.02;
const TRANSFORM = '按相同比例缩放至交付尺寸，原生成图保留';
const CUT = '居中裁切至交付比例，原生成图保留';

/**
 * Orders one image and stores it, or draws it here. The request is on disk before anything is sent, and the image before it
 * counts as there. An image that is paid already is only fetched.
 */
export async function generateSlotImage(
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  request: ProductionRequest,
  connector: Connector,
): Promise<Made> {
  if (isDrawnHere(slot.production)) return drawSlotImage(plan, slot, request, connector);
  const { plans, provider } = connector;
  if (slot.state === 'submitting') throw refuse('该次生成结果未知，需先在服务商核对；不会自动重试');
  // What is paid already is asked for in the same words, whatever prompts are like today.
  const isPaid = slot.state === 'received' && slot.attempt !== undefined;
  const attempted = isPaid ? (slot as AttemptedSlot) : { ...slot, ...newAttempt(plan, slot, request) };
  if (!isPaid) await plans.changeSlot(plan.id, slot.id, attempted);
  try {
    const order = orderFor(plan, attempted, request.input);
    const isEnding = () => isStopping(plan.id, connector);
    const result = await provider.generate({ ...order, query_only: isPaid }, isEnding);
    return await keep(result, plan, slot, request, connector);
  } catch (error) {
    return noteFailure(error, plan, attempted, connector, isPaid);
  }
}

/** An image that is there can be deleted or changed by anybody. It comes back for nothing. Returns whether it had to. */
export async function requireImage(
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  request: ProductionRequest,
  connector: Connector,
): Promise<boolean> {
  const { path = '', sha256 } = slot.asset ?? {};
  const file = insideFolder(request.output_directory, path);
  if ((await currentDigest(file, connector.known)) === sha256) return false;
  await restoreImage(plan, slot, request, connector).catch(cause => {
    const lost = `第 ${numberOf(slot, plan.slots)} 张图片的文件已被改动或删除，没有恢复成功：${messageOf(cause)}`;
    throw Object.assign(refuse(`${lost}。也可以在图片规划里修改或删除这一张，再重新做图`), { cause });
  });
  return true;
}

/** The engine still has the paid picture. */
async function restoreImage(
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  request: ProductionRequest,
  connector: Connector,
): Promise<void> {
  if (isDrawnHere(slot.production)) {
    for (const part of partsOf(slot)) await requireImage(plan, part, request, connector);
    const drawn = await drawSlotImage(plan, slot, request, connector);
    if (drawn.state !== 'made') throw refuse(drawn.error);
    return;
  }
  if (slot.replacement) throw refuse('它是另外制作后替换进来的');
  if (slot.asset?.auxiliary_label) throw refuse('它带有在本机写入的AI标识');
  const order = orderFor(plan, slot as AttemptedSlot, request.input);
  const result = await connector.provider.generate({ ...order, query_only: true });
  await keep(result, plan, slot, request, connector);
}

/** What the last request has left. */
const NOTHING_KNOWN: Partial<ConnectorSlot> = {
  error: undefined,
  recovery: undefined,
  http_status: undefined,
  provider_request_id: undefined,
  provider_diagnostic: undefined,
  task_id: undefined,
  failure_reasons: [],
};

/** An image that is made again keeps what its first prompt said. */
function baseOf({ quality_retries = 0, base_prompt_bundle, prompt_bundle }: ConnectorSlot) {
  return quality_retries > 0 ? (base_prompt_bundle ?? prompt_bundle) : undefined;
}

type AttemptedSlot = ConnectorSlot & { attempt: ConnectorAttempt };

/** The seller may have moved the project folder since the plan was made. */
function orderFor(plan: ConnectorPlan, slot: AttemptedSlot, input: ProductionInput): ImageRequest {
  const { kind, width, height, content_digest, attempt, prompt_bundle, reused_from } = slot;
  // What an earlier plan has paid for stands under its name.
  const { plan_id, slot_id } =
    isPaidHere(slot) || !reused_from ? { plan_id: plan.id, slot_id: slot.id } : reused_from;
  const ids = attempt.input_images.map(({ asset_id }) => asset_id);
  const places = sourceImages(input).map(({ asset_id, path }) => [asset_id, path]);
  return {
    request_id: attempt.id,
    profile_id: plan.profile.id,
    plan_id,
    slot_id,
    source_digest: content_digest,
    prompt: prompt_bundle?.prompt,
    kind,
    width,
    height,
    ...(isPart(slot) && { is_setting: true }),
    references: ids.flatMap(id => {
      const photo = plan.references.find(reference => reference.id === id);
      return photo ? { asset_id: id, name: photo.name, path: photo.path, sha256: photo.sha256 } : [];
    }),
    reference_paths: Object.fromEntries(places),
    selected_reference_ids: ids,
  };
}

/** The image as it is while its request is on the way. */
function newAttempt(
  { profile }: ConnectorPlan,
  slot: ConnectorSlot,
  { input }: ProductionRequest,
): Partial<ConnectorSlot> & { attempt: ConnectorAttempt } {
  const base_prompt_bundle = baseOf(slot);
  const { references, prompt_bundle } = promptsFor(input, profile)(plannedImage(slot), base_prompt_bundle);
  const { prompt, prompt_digest } = prompt_bundle;
  const input_images = references.map(({ asset_id, role }) => ({ asset_id, role }));
  const { width, height } = slot;
  const attempt: ConnectorAttempt = {
    id: randomUUID(),
    at: new Date().toISOString(),
    body_hash: writtenDigest({ model: profile.model, prompt, input_images, width, height }),
    prompt_digest,
    orchestrator_version: VERSION,
    provider: profile.protocol,
    model: profile.model,
    input_images,
    input_image_count: references.length,
  };
  return { ...NOTHING_KNOWN, state: 'submitting', attempt, prompt_bundle, base_prompt_bundle };
}

/** Whether a picture can be used. A service paints settings in a few shapes only, and their edges don't matter. */
export function isUsable(slot: ConnectorSlot, picture: ImageSize): boolean {
  return isPart(slot) || hasShapeOf(slot, picture);
}

/** Whether a picture has the proportions that were planned. */
function hasShapeOf(slot: ImageSize, { width, height }: ImageSize): boolean {
  return Math.abs(width / height - slot.width / slot.height) <= RATIO_TOLERANCE;
}

/** Stores the picture as it was received, and the image as it is delivered. */
async function keep(
  { path, width, height, answered_pictures, provider_request_id, provider_task_id }: GenerationResult,
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  { output_directory }: ProductionRequest,
  { plans }: Connector,
): Promise<Made> {
  // The seller alone decides about another payment for the same image.
  const unusable = async (error: string): Promise<Made> => {
    await plans.changeSlot(plan.id, slot.id, { state: 'expired', provider_request_id, error });
    return { state: 'failed', error, wasted: slot.state !== 'received' };
  };
  if (answered_pictures > 1) return unusable(`图片服务给出了 ${answered_pictures} 张图片，不能确定用哪一张`);
  const name = `${fileName(slot.id)}.png`;
  const picture = await readLimited(path, LARGEST.picture);
  await replaceFile(insideFolder(output_directory, ORIGINALS, name), picture);
  if (!isUsable(slot, { width, height })) return unusable('图片的比例不对，不能使用');

  const size = { width: slot.width, height: slot.height };
  const isInShape = hasShapeOf(slot, { width, height });
  const decoded = await nativeImage.decode(picture);
  const image = await (await (isInShape ? decoded.resize(size) : decoded.cover(size))).png();
  const relative = pathOf(slot);
  await replaceFile(insideFolder(output_directory, relative), image);
  const asset: ImageAsset = {
    kind: slot.kind,
    order: slot.order,
    path: relative,
    sha256: bytesDigest(image),
    ...size,
    ...(slot.kind === 'sku' && { sku_ids: slot.sku_ids }),
    original_sha256: bytesDigest(picture),
    transform: isInShape ? TRANSFORM : CUT,
  };
  await plans.changeSlot(plan.id, slot.id, {
    state: hasPassed({ ...slot, asset }) ? 'completed' : 'downloaded',
    asset,
    provider_request_id,
    ...(provider_task_id && { task_id: provider_task_id }),
    error: undefined,
  });
  return { state: 'made' };
}

/** The engine's code says what has become of the request. After any other error, the same request can be made again. */
async function noteFailure(
  failure: unknown,
  plan: ConnectorPlan,
  slot: AttemptedSlot,
  { plans, provider }: Connector,
  wasPaidBefore: boolean,
): Promise<Made> {
  let error = messageOf(failure);
  if (!(failure instanceof ProviderError)) {
    const { state } = await provider.outcome(slot.attempt.id);
    await plans.changeSlot(plan.id, slot.id, { ...SLOTS_BY_OUTCOME[state], error });
    return { state: 'stopped', error };
  }
  const { code, http_status, reply, failed_before_submit, is_worked_on = false } = failure;
  const isPaid = code === 'PROVIDER_IMAGE_PENDING' || code === 'PROVIDER_IMAGE_MISSING';
  const isRefused = failed_before_submit || code === 'PROVIDER_REJECTED' || code === 'PROVIDER_RATE_LIMITED';
  // The answer is there, but it will never give a picture.
  const isUseless =
    code === 'PROVIDER_OUTCOME_UNKNOWN' && (await provider.outcome(slot.attempt.id)).state === 'answered';
  if (isUseless) {
    await plans.changeSlot(plan.id, slot.id, { state: 'expired', error });
    return { state: 'failed', error, wasted: !wasPaidBefore };
  }
  const state = isPaid ? 'received' : isRefused ? 'rejected' : 'submitting';
  if (state === 'submitting' && !leavesDoubt(error)) error += '，可能已经扣费，不会自动重发';
  const [category, category_label] = providerCategory(http_status);
  const wasAsked = !failed_before_submit && !isPaid;
  const provider_diagnostic = wasAsked
    ? recordProviderDiagnostic(plan, slot, {
        ...reply,
        http_status,
        category,
        category_label,
        provider_message: reply?.provider_message ?? error,
        result_state: isRefused ? 'rejected' : 'unknown',
        retry_semantics: isRefused ? 'rejected_no_automatic_retry' : 'unknown_no_automatic_retry',
      })
    : undefined;
  const provider_request_id = reply?.provider_request_id;
  await plans.changeSlot(plan.id, slot.id, {
    state,
    // As long as the service works on it, the seller has nothing to decide.
    error: is_worked_on ? undefined : error,
    http_status,
    provider_request_id,
    provider_diagnostic,
  });
  // What keeps a picture from being fetched, such as a host that isn't allowed, would cost the others as well.
  const isMissing = code === 'PROVIDER_IMAGE_MISSING';
  const isRefusedHere = code === 'PROVIDER_REJECTED' && ABOUT_IMAGE.includes(http_status);
  const isOnlyHere = isMissing || isRefusedHere || is_worked_on;
  return isOnlyHere
    ? { state: 'failed', error, wasted: isMissing && !wasPaidBefore }
    : { state: 'stopped', error };
}

/** Where an image stands whose request was cut off, by what the engine knows of the request. */
export const SLOTS_BY_OUTCOME: Record<RequestOutcome['state'], Partial<ConnectorSlot>> = {
  none: { state: 'queued', attempt: undefined },
  rejected: { state: 'rejected' },
  rate_limited: { state: 'rejected' },
  given_up: { state: 'rejected' },
  answered: { state: 'received' },
  unknown: { state: 'submitting' },
};
