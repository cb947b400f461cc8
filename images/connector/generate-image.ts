import { randomUUID } from 'node:crypto';
import { isDrawnHere } from '../../contract/images/costs.ts';
import type { ConnectorAttempt } from '../../contract/images/making.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { VERSION } from '../design/sop-image-prompt-orchestrator/index.ts';
import { noteFailure } from './after-failed-request.ts';
import { type Connector, isStopping } from './connector-options.ts';
import { drawSlotImage, type Made } from './draw-image.ts';
import { storePicture } from './fit-received-picture.ts';
import { orderFor } from './image-request.ts';
import { plannedImage } from './image-state.ts';
import type { AttemptedSlot, ConnectorPlan, ConnectorSlot } from './plan-fields.ts';
import { promptsFor } from './prompts.ts';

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
    return await storePicture(result, plan, slot, request, connector);
  } catch (error) {
    return noteFailure(error, plan, attempted, connector, isPaid);
  }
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
