import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import type { Sent } from '../../../contract/commands/on-products.ts';
import { isFilled } from '../../../contract/payload.ts';
import {
  channelProducer,
  isChannelProducer,
  PRODUCTION_MODULES,
  type ProductionRequest,
  type ProgressStatus,
} from '../../../contract/products/orders.ts';
import type { PreparationStatus } from '../../../contract/products/preparation.ts';
import { leftOutImages } from '../../../images/plans/sop-image-workbench/index.ts';
import { refuse } from '../../../platform/refusal.ts';
import { isConfirmed } from '../../plan/confirmed-draft.ts';
import { presentRequest, requestFolder } from '../files/job-files.ts';
import { effectiveDigest, holds, moduleInputDigest } from '../outdated-results.ts';
import type { Preparation, ProductDraft, ProductJob } from '../record.ts';
import type { Step, Work } from '../work.ts';
import { frozenInput, requirementsFor } from './order-contents.ts';
import {
  requireCategory,
  requireCurrentPlan,
  requireLatestImages,
  requirePhotos,
  requirePricedSource,
} from './order-obstacles.ts';

const PRODUCER = /^[\w.-]{1,120}$/;

const STATUS_AFTER: Record<ProgressStatus, PreparationStatus> = {
  working: '准备中',
  paused: '准备中',
  uncertain: '准备中',
  failed: '阻塞：生产失败',
  manual_review: '待人工核对',
};

/** Opens the order for a module of the product, or returns the one that is still good. `body` has the `module`. */
export const openRequest: Step<
  ProductionRequest,
  Sent<'request'> & { previous_request_id?: unknown }
> = async (work, services) => {
  const { job, draft, body, persist } = work;
  const { preparation } = job;
  const module = PRODUCTION_MODULES.find(known => known === body.module);
  if (!module) throw refuse('生产模块无效', 400);
  // What is made for such a draft can't be put into it any more.
  if (draft.state !== 'editing') throw refuse('商品记录已经创建，不能再制作新的内容');
  if (draft.form.skus.length === 0) throw refuse('先添加SKU，再开始制作');
  await requirePricedSource(work, services, module);
  if (module === 'images') {
    requireCategory(draft);
    requireCurrentPlan(job, draft);
  }
  if (body.previous_request_id !== undefined) throw refuse('旧的图片请求只能由图片制作接续');
  const { pricing } = preparation;
  if (!isConfirmed(preparation, draft)) throw refuse('先审核并确认当前准备方向');
  if (module === 'skus' && !(pricing.confirmed && pricing.source)) throw refuse('计价规则尚未确认');

  const input_digest = moduleInputDigest(job, draft, module);
  const earlier = Object.values(preparation.requests).filter(
    request => request.module === module && effectiveDigest(request) === input_digest,
  );
  // When the seller has changed a result, it has to be accepted again. A completed order can't do that.
  const current = earlier.find(
    request =>
      (request.state === 'pending' && !hasWaitingImages(request)) ||
      (request.state === 'claimed' && !isOfOtherChannel(request, preparation)) ||
      holds(request, draft, () => input_digest),
  );
  if (current) {
    if (linkToPlan(preparation, current)) await persist();
    return presentRequest(services.root, structuredClone(current));
  }

  if (module === 'images') requireLatestImages(job, draft);
  const input = frozenInput(services.root, job, draft, module);
  await requirePhotos(job, input, services);
  const id = randomUUID();
  const request: ProductionRequest = {
    id,
    request_id: id,
    job_id: job.id,
    builder_id: job.builder_id,
    module,
    state: 'pending',
    input_revision: preparation.revision,
    input_digest,
    created_at: new Date().toISOString(),
    output_directory: requestFolder(services.root, job.id, id),
    producer: null,
    input,
    requirements: requirementsFor(preparation, module),
    // What was paid for the same input still fits.
    previous_request_id: earlier.at(-1)?.id,
    candidates: earlier.findLast(({ candidates }) => candidates)?.candidates,
  };
  await mkdir(request.output_directory, { recursive: true });
  preparation.requests[id] = request;
  linkToPlan(preparation, request);
  preparation.status = '准备中';
  await persist();
  return structuredClone(request);
};

/** An order is made by one producer. It may claim the order again, for example after its own restart. */
export const claimRequest: Step<ProductionRequest> = async (work, services) => {
  const { job, draft, body } = work;
  const id = String(body.request_id);
  const request = currentRequest(job, draft, id);
  // What a producer has begun may be paid for, so they can always go on with it.
  if (request?.state === 'pending') await requirePhotos(job, request.input, services);
  return presentRequest(services.root, await claim(work, { id }, body.producer));
};

/** The same for a producer inside the program. */
export async function claim(
  { job, draft, persist }: Work,
  { id }: Pick<ProductionRequest, 'id'>,
  producer: unknown,
): Promise<ProductionRequest> {
  const request = currentRequest(job, draft, id);
  if (!request) throw refuse('生产请求不存在或已过期');
  if (typeof producer !== 'string' || !PRODUCER.test(producer)) throw refuse('必须提供实际执行方标识', 400);
  if (request.producer && request.producer !== producer) throw refuse('这个生产请求已由其他执行方开始制作');
  if (request.state === 'pending') {
    request.state = 'claimed';
    request.producer = producer;
    request.claimed_at = new Date().toISOString();
    await persist();
  }
  return structuredClone(request);
}

/** What the producer of an order tells about its work. */
export const reportProgress: Step<ProductionRequest> = async ({ job, draft, body, persist }, { root }) => {
  const request = currentRequest(job, draft, String(body.request_id));
  if (request?.state !== 'claimed' || request.producer !== body.producer)
    throw refuse('请求版本或执行方不匹配');
  const { status, evidence } = body;
  if (!isProgress(status) || !isFilled(evidence)) throw refuse('生产进度无效，请提供状态和依据', 400);
  request.progress = { status, evidence, at: new Date().toISOString() };
  // An order that another channel's has replaced says nothing about the product any more.
  const { image_request_id: followed = request.id } = job.preparation.operation_plan ?? {};
  if (request.module !== 'images' || followed === request.id) job.preparation.status = STATUS_AFTER[status];
  await persist();
  return presentRequest(root, structuredClone(request));
};

/** The order, as long as the product is still the one that it was opened for. */
function currentRequest(job: ProductJob, draft: ProductDraft, id: string): ProductionRequest | undefined {
  const request = Object.values(job.preparation.requests).find(request => request.id === id);
  if (!request || request.state === 'stale') return undefined;
  return request.input_digest === moduleInputDigest(job, draft, request.module) ? request : undefined;
}

/** Earlier orders had designed images that wait as well, so nobody could make them. The next one is without these. */
export function hasWaitingImages({ input }: ProductionRequest): boolean {
  const { image_system_version, image_plan: images } = input;
  return leftOutImages({ images, image_system_version }).length > 0;
}

/** The seller has chosen another channel since. When they choose the earlier one again, its order goes on. */
function isOfOtherChannel({ producer }: ProductionRequest, { operation_plan }: Preparation): boolean {
  const chosen = operation_plan?.adopted_version?.image_profile;
  return isChannelProducer(producer) && chosen !== undefined && producer !== channelProducer(chosen.id);
}

/** An adopted plan names the order for its images. Returns whether that has changed. */
function linkToPlan({ operation_plan }: Preparation, { module, id }: ProductionRequest): boolean {
  if (module !== 'images' || !operation_plan?.adopted || operation_plan.image_request_id === id) return false;
  operation_plan.image_request_id = id;
  return true;
}

function isProgress(status: unknown): status is ProgressStatus {
  return typeof status === 'string' && Object.hasOwn(STATUS_AFTER, status);
}
