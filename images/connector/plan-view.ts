/*
 * Turns a stored plan into the plain data that pages show, and lists the requests of a plan that
 * gave no image. `planView` works out the faults once and hands them to `slotView`, which keeps
 * those with its own id and calls itself for painted parts. The functions build new objects and
 * leave the plan as it is. Plan and slot fields are mostly copied by name, so a new one doesn't
 * reach a page until it is added here. `diagnosticsView` stands apart: it also needs the other
 * plans, to see what a later one has taken over.
 */
import { relative, sep } from 'node:path';
import type { ConnectorPlanView, ConnectorSlotView, FailureReason } from '../../contract/images/making.ts';
import { withParts } from '../../contract/images/painted-parts.ts';
import type { DiagnosticsEntry, DiagnosticsView } from '../../contract/images/provider-diagnostic.ts';
import type { ContentReview, ReviewJournal } from '../../contract/images/reviews.ts';
import { insideFolder } from '../../platform/files.ts';
import { cachedThumbnail } from '../../platform/thumbnails.ts';
import type { Connector } from './connector-options.ts';
import { extraRetries } from './decisions/extra-retry.ts';
import { unsettledCall } from './decisions/unsettled.ts';
import { expectedCosts, paidImages } from './expected-costs.ts';
import { classifyFailureReasons } from './failure-reasons.ts';
import { labelOf, slotBinding } from './image-purpose.ts';
import { hasPassed, isPassthrough, isSettled, isUnanswered } from './image-state.ts';
import { v2PlanIssues } from './incomplete-plan.ts';
import type { ConnectorPlan, ConnectorSlot } from './plan-fields.ts';

/** A plan as pages see it. Lists of plans are without pictures. */
export async function planView(
  plan: ConnectorPlan,
  connector: Pick<Connector, 'root' | 'folderOf'>,
  { thumbnails = true } = {},
): Promise<ConnectorPlanView> {
  // Covers the whole plan. The full list goes out with the plan, and each slot filters it by id,
  // so a part doesn't show the faults of its image.
  const failure_reasons = classifyFailureReasons(plan);
  const readiness_blockers = v2PlanIssues(plan);
  const { id, job_id, request_id, profile, slots, qualifications, references, set_qa_attempt } = plan;
  // The counts are of images, not of their parts: with 5 images of which 2 have an asset, `total`
  // is 5 and `remaining` is 3, however many parts are painted. The receipt is held back until the
  // plan is accepted, because it is noted before delivery. Replacements go out without `old_slot`,
  // the full record of the earlier image.
  return {
    id,
    job_id,
    request_id,
    profile,
    model_info: plan.model_info,
    license_registry_binding: plan.license_registry_binding,
    reference_rights_required: false,
    approval_digest: plan.approval_digest,
    state: plan.state,
    error: plan.error ?? '',
    failure_reasons,
    readiness_blockers,
    generation_ready: readiness_blockers.length === 0,
    cost_notice: plan.cost_notice,
    created_at: plan.created_at,
    approved_at: plan.approved_at ?? null,
    pause_requested: plan.pause_requested === true,
    total: slots.length,
    remaining: slots.filter(({ asset }) => !asset).length,
    provider_slots: slots.filter(slot => !isPassthrough(slot)).length,
    source_passthrough_slots: slots.filter(isPassthrough).length,
    paid_images: paidImages(plan),
    next_run: expectedCosts(plan),
    references: references.map(({ id, name, role, sku_ids, sha256 }) => ({
      id,
      name,
      role,
      sku_ids,
      sha256,
    })),
    qualifications: qualifications.map(({ id, name }) => ({ id, name })),
    slots: await Promise.all(slots.map(slot => slotView(slot, plan, failure_reasons, connector, thumbnails))),
    content_review: contentReview(slots),
    set_qa: plan.set_qa ?? null,
    set_qa_attempt: set_qa_attempt ? withoutAnswer(set_qa_attempt) : null,
    unsettled: unsettledCall(plan),
    settled: plan.settled ?? null,
    receipt: plan.state === 'accepted' ? (plan.receipt ?? null) : null,
    ...(plan.extra_retry_authorizations && { extra_retry_authorizations: extraRetries(plan) }),
    ...(plan.local_replacements && {
      local_replacements: plan.local_replacements.map(({ old_slot: _old, ...replacement }) => replacement),
    }),
    count_contract: plan.count_contract,
    design_qa_version: plan.design_qa_version,
    visual_dna: plan.visual_dna ?? null,
    prompt_orchestrator_version: plan.prompt_orchestrator_version,
    image_system_version: plan.image_system_version,
    image_content_version: plan.image_content_version,
    v2: plan.v2,
    replaced_by: plan.replaced_by ?? null,
  };
}

/** Which images haven't passed. Null until the first one was checked. */
function contentReview(slots: ConnectorSlot[]): ContentReview | null {
  const times = slots.flatMap(({ review }) => review?.at ?? []);
  // Sorted as text, so the last one is the latest only while all times are written in the same
  // sortable format.
  const at = times.toSorted().at(-1);
  if (!at) return null;
  // Once one image has been checked, those that still wait for their check count as failed here,
  // too.
  const failed = slots.filter(slot => !hasPassed(slot));
  const issues = failed.map(({ id: slot_id, review }) => {
    // Gives every failed image at least one line. Of three images, one passed, one with two issues
    // and one unchecked, the result has two entries: the two issues, and this stock sentence for
    // the third.
    const found = review?.checks.issues ?? [];
    return { slot_id, issues: found.length > 0 ? found : ['复核未通过'] };
  });
  return { passed: failed.length === 0, issues, at };
}

/**
 * Makes a copy without the answer. The stored journal keeps it.
 */
function withoutAnswer({ result: _answer, ...journal }: ReviewJournal): Omit<ReviewJournal, 'result'> {
  return journal;
}

async function slotView(
  slot: ConnectorSlot,
  plan: ConnectorPlan,
  failures: FailureReason[],
  connector: Pick<Connector, 'root' | 'folderOf'>,
  thumbnails: boolean,
): Promise<ConnectorSlotView> {
  const { root, folderOf } = connector;
  // Parts go through the same function with the same plan and faults. The recursion ends at a
  // picture without parts.
  const viewOf = (part: ConnectorSlot) => slotView(part, plan, failures, connector, thumbnails);
  const { id, plan_image_id, kind, order, width, height, sku_ids, asset, attempt } = slot;
  // A picture that was made elsewhere shows its own words, not the planned ones.
  const { copy } = slot.replacement ?? slot;
  // Stays undefined without an asset. The thumbnail and `src` below both depend on it and are then
  // null.
  const file = asset && insideFolder(folderOf(plan.job_id, plan.request_id), asset.path);
  // `role_label` is taken out so that it is only sent when it isn't empty. The rest is spread
  // between the fixed fields: it would replace those of the same name above it, and yield to those
  // below.
  const { role_label, ...binding } = slotBinding(slot);
  // `src` is relative to the root and uses forward slashes on every platform, so it can serve as a
  // web path. With `thumbnails` false, the cache isn't asked at all. An empty list of scene cards
  // adds no key.
  return {
    id,
    plan_image_id,
    kind,
    order,
    copy,
    width,
    height,
    sku_ids,
    ...(binding as Partial<ConnectorSlotView>),
    ...(role_label && { role_label }),
    label: labelOf(slot),
    ...(slot.needs_processing && { needs_processing: slot.needs_processing }),
    ...(slot.manual_theme && { manual_theme: slot.manual_theme }),
    recipe: slot.recipe ?? null,
    production: slot.production,
    state: slot.state,
    error: slot.error ?? '',
    failure_reasons: failures.filter(({ slot_id }) => slot_id === id),
    attempt: attempt
      ? {
          id: attempt.id,
          at: attempt.at,
          body_hash: attempt.body_hash,
          prompt_digest: attempt.prompt_digest,
          provider: attempt.provider,
          model: attempt.model,
        }
      : null,
    http_status: slot.http_status ?? null,
    provider_request_id: slot.provider_request_id ?? '',
    ...(slot.task_id && {
      task_id: slot.task_id,
      provider_label_position: slot.provider_label_position ?? 0,
    }),
    provider_diagnostic: slot.provider_diagnostic ?? null,
    asset: asset ?? null,
    quality_retries: slot.quality_retries ?? 0,
    extra_tries: slot.extra_tries ?? 0,
    fits_set: slot.fits_set === true,
    review: slot.review ?? null,
    unsettled: unsettledCall(plan, id),
    settled: slot.settled ?? null,
    reused_from: slot.reused_from ?? null,
    thumbnail: (file && thumbnails && (await cachedThumbnail(file, asset.sha256))) || null,
    src: file ? relative(root, file).replaceAll(sep, '/') : null,
    ...(slot.scene_cards?.length && { scene_cards: await Promise.all(slot.scene_cards.map(viewOf)) }),
    ...(slot.detail_visual && { detail_visual: await viewOf(slot.detail_visual) }),
  };
}

/**
 * The requests of a plan that gave no image, but for those that the seller has settled. `all` are the plans: what a later one
 * has taken over is told there.
 */
export function diagnosticsView(plan: ConnectorPlan, all: readonly ConnectorPlan[]): DiagnosticsView {
  const { id: plan_id, job_id, request_id, profile, slots, state } = plan;
  const subject = { plan_id, job_id, request_id, plan_label: profile.name || plan_id };
  // Relies on `all` being ordered from old to new: for the second of three plans, only the third
  // counts as later. If the plan isn't in the list, `findIndex` gives -1 and all of them count.
  const later = all
    .slice(all.findIndex(({ id }) => id === plan_id) + 1)
    .flatMap(({ slots }) => withParts(slots));
  // Also holds undefined when a later slot has taken over nothing. That's why a slot without an
  // attempt is let through below before the set is asked.
  const taken = new Set(later.map(({ reused_from }) => reused_from?.attempt_id));
  const diagnostics = withParts(slots)
    .filter(slot => !slot.asset && (isUnanswered(slot) || slot.state === 'rejected') && !isSettled(slot))
    .filter(({ attempt }) => !attempt || !taken.has(attempt.id))
    .map((slot): DiagnosticsEntry => ({ ...subject, ...diagnosticOf(slot) }));
  return {
    ...subject,
    plan_state: state,
    diagnostic_status: diagnostics.length > 0 ? 'recorded' : 'none',
    diagnostic_note: diagnostics.length > 0 ? '' : '没有失败或结果未知的图片请求',
    diagnostics,
  };
}

function diagnosticOf(
  slot: ConnectorSlot,
): Omit<DiagnosticsEntry, 'plan_id' | 'job_id' | 'request_id' | 'plan_label'> {
  const { id, kind, state, error = '', attempt, provider_diagnostic } = slot;
  const subject = { slot_id: id, slot_label: labelOf(slot), slot_kind: kind, state, error };
  // A stored diagnostic is passed on unchanged, but can only be exported when the attempt it
  // belongs to is known.
  if (provider_diagnostic)
    return {
      ...subject,
      diagnostic_status: 'recorded',
      provider_diagnostic,
      exportable: attempt !== undefined,
    };
  // Without a stored diagnostic, only what the slot itself holds is told. A rejected slot gives
  // `rejected`, one still waiting for its answer gives `unknown`, and the provider's code and
  // message stay null instead of being guessed.
  return {
    ...subject,
    diagnostic_status: 'not_recorded',
    diagnostic_note: '该历史尝试未持久化去敏Provider诊断，系统不会补推原始错误',
    provider_diagnostic: {
      result_state: state === 'rejected' ? 'rejected' : 'unknown',
      http_status: slot.http_status ?? null,
      provider_request_id: slot.provider_request_id ?? '',
      provider_code: null,
      provider_message: null,
      category_label: '历史诊断未记录',
      next_action: '只能核对已有请求编号和HTTP状态，不补造原始错误',
    },
    exportable: false,
  };
}
