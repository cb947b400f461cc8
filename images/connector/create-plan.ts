/*
 * Turns an open order and a chosen channel into a stored plan with one slot per image. The order,
 * the channel and the producer are checked first, then the images are laid out either from the
 * design or from templates. Storing looks for a plan with the same selection digest and returns
 * that one instead of adding another. Whichever plan comes out, new or known, then goes through
 * the step that takes over earlier images.
 */
import { randomUUID } from 'node:crypto';
import type { PayloadOf } from '../../contract/commands/index.ts';
import { type ImageProfile, isSameChannel } from '../../contract/images/channels.ts';
import type { PlanReference } from '../../contract/images/making.ts';
import type { PlanningSource } from '../../contract/images/planned-image.ts';
import { channelProducer, type ProductionRequest } from '../../contract/products/orders.ts';
import { isDigest, writtenDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { requireOfficialHost } from '../channels/address.ts';
import { VERSION } from '../design/sop-image-prompt-orchestrator/index.ts';
import { capabilityFor } from '../providers/sop-image-capabilities.ts';
import { qualificationsOf } from './certificates.ts';
import type { Connector } from './connector-options.ts';
import { designedImages } from './designed-plan.ts';
import { costNotice } from './expected-costs.ts';
import type { PlannedImages } from './new-image-record.ts';
import type { ConnectorPlan } from './plan-fields.ts';
import { type ImageOrder, readOpenOrder } from './product-order.ts';
import { takeOverImages } from './reuse-earlier-images.ts';
import { bindRights } from './rights-binding.ts';
import { templateImages } from './template-plan.ts';
import { requireSameFiles } from './unchanged-since-order.ts';

export type PlanWish = PayloadOf<'sop.image_plan'>;

const REQUEST_ID = /^[\w-]{1,100}$/;

/** Plans how the images of an order are made. It sends nothing. The same order and channel lead to the same plan again. */
export async function createImagePlan(wish: PlanWish, connector: Connector): Promise<ConnectorPlan> {
  const { id, request_id, profile_id } = wish;
  if (!isDigest(id) || !REQUEST_ID.test(String(request_id))) throw refuse('请选择本款明确的图片请求');
  const order = await readOpenOrder(connector, id, request_id);
  const profile = (await connector.channels.list()).find(channel => channel.id === profile_id);
  // Filled only when a version of the operation plan was adopted together with a channel. Without
  // it, any channel in the list may be used.
  const adopted = order.job.preparation?.operation_plan?.adopted_version?.image_profile;
  // Comes before the plain check for a missing channel, so that a seller whose adopted channel is
  // gone reads its name and what to do.
  if (adopted && !(profile && isSameChannel(adopted, profile)))
    throw refuse(`采用方案时选的是图片渠道“${adopted.name}”，它已更换或有改动。请重新采用方案，再开始做图`);
  if (!profile) throw refuse('图片渠道不存在');
  requireOfficialHost(profile);
  // Has to pass before any images are laid out: an order that another producer has taken gets no
  // plan here.
  requireProducer(order.request, channelProducer(profile.id));
  const { input } = order.request;
  // Both versions have to match exactly. An order with system version 2 but content version 2, or
  // with none, goes the way of the templates.
  const isDesigned = input.image_system_version === 2 && input.image_content_version === 3;
  const images = isDesigned
    ? designedImages(input, profile)
    : await templateImages(input, profile, wish, connector.draw);
  return takeOverImages(await storePlan(order, profile, images, connector), connector);
}

async function storePlan(
  { job, request }: ImageOrder,
  profile: ImageProfile,
  { v2, slots, photos, draft, model, model_name, provider }: PlannedImages,
  connector: Connector,
): Promise<ConnectorPlan> {
  const { plans, registry, version } = connector;
  const qualifications = qualificationsOf(request);
  // Runs before the search for a known plan, so a failure here also keeps an existing plan from
  // being returned.
  await requireSameFiles(connector, { qualifications }, request);
  const { id, protocol, base_url } = profile;
  // Decides what counts as the same plan. The model is the one that the laid out images name. The
  // name and the model version of the channel are left out, so a change to one of these alone
  // still leads to the known plan.
  const selection_digest = writtenDigest({
    profile: { id, protocol, base_url, model },
    r: request.input_digest,
    draft,
  });
  const same = plans
    .ofJob(job.id)
    .find(plan => plan.request_id === request.id && plan.selection_digest === selection_digest);
  if (same) return same;

  const { input } = request;
  const capability = capabilityFor(protocol);
  // `||` lets an empty version fall through as well: first the channel's own, then the one of the
  // capability, then a text that says it isn't stated.
  const model_version = profile.model_version || capability.model_version || '未注明';
  const references = photos.map(referenceTo);
  const identity = { profile_id: id, provider, service: protocol, model, model_version };
  // One slot with a failure reason is enough to hold the whole plan: with 5 slots and 1 reason it
  // starts as `needs_review`, with no reasons as `planned`.
  const isWaiting = slots.some(({ failure_reasons }) => failure_reasons.length > 0);
  // The type leaves out `approval_digest`, because that is computed from all the other fields once
  // they are complete.
  const plan: Omit<ConnectorPlan, 'approval_digest'> = {
    id: randomUUID(),
    job_id: job.id,
    builder_id: request.builder_id,
    request_id: request.id,
    input_revision: request.input_revision,
    input_digest: request.input_digest,
    profile: { ...profile, model },
    model_info: {
      model_name,
      model_version,
      connector_version: `package-${version}`,
      capability_version: capability.version ?? capability.source,
    },
    image_system_version: input.image_system_version ?? null,
    image_content_version: input.image_content_version ?? null,
    v2,
    count_contract: input.count_contract ?? null,
    design_qa_version: input.design_qa_version ?? null,
    prompt_orchestrator_version: VERSION,
    visual_dna: input.visual_dna,
    style_profiles: input.style_profiles,
    references,
    qualifications,
    reference_rights_required: false,
    license_registry_binding: await bindRights(registry, identity, references),
    producer: channelProducer(id),
    created_at: new Date().toISOString(),
    state: isWaiting ? 'needs_review' : 'planned',
    slots,
    cost_notice: costNotice(profile),
    selection_digest,
  };
  // The digest covers the random id and the time too, so an agreement to one plan doesn't fit
  // another with the same images. A field that is added after this line wouldn't be covered.
  return plans.add({ ...plan, approval_digest: writtenDigest(plan) });
}

/** Fails when somebody else makes the images of an order already. */
export function requireProducer({ producer }: ProductionRequest, own: string): void {
  // An order without a producer is free, and the same channel may come back to its own order.
  if (producer && producer !== own) throw refuse('原请求已由其他执行方接单，请继续原执行方，不重复生成');
}

/**
 * The primary photo loses its role but keeps it as `source_role`: role `detail` with
 * `planning_primary` true becomes `product_primary` with source role `detail`. With false the role
 * stays and is noted twice; when undefined, neither extra field is written.
 */
function referenceTo(photo: PlanningSource): PlanReference {
  const { asset_id, name, sha256, path, role, planning_primary, sku_ids = [] } = photo;
  return {
    id: asset_id,
    name,
    sha256,
    path,
    role: planning_primary ? 'product_primary' : role,
    ...(planning_primary !== undefined && { planning_primary, source_role: role }),
    sku_ids,
  };
}
