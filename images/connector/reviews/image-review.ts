/*
 * Has a model judge one finished image and turns its answers into a single review. The product's
 * photos are split into groups, and each group becomes a question of its own: `contextOf`
 * describes the plan, a digest identifies the question, and `askOnce` either finds a known answer
 * in the slot's journals or sends the pictures. Answers are then corrected by rules that need no
 * model, and merged. The journals live in the plan, so a run that breaks off between two groups
 * can go on without paying for the first one again.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../../contract/commands/index.ts';
import { isDrawnHere } from '../../../contract/images/costs.ts';
import type { ImageDesign } from '../../../contract/images/designs.ts';
import type { ImageAsset } from '../../../contract/images/making.ts';
import type { PlanningSource } from '../../../contract/images/planned-image.ts';
import type {
  ObservedImage,
  SlotReview,
  SlotReviewContext,
  SlotReviewResult,
} from '../../../contract/images/reviews.ts';
import { linesOf } from '../../../contract/images/texts.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { ProductionRequest } from '../../../contract/products/orders.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { QUALITY_RULES } from '../../design/sop-detail-template/index.ts';
import type { Connector } from '../connector-options.ts';
import { slotBinding } from '../image-purpose.ts';
import { faultsOf, findPicture, isPart, plannedImage } from '../image-state.ts';
import { photosFor } from '../photos-for-image.ts';
import type { ConnectorPlan, ConnectorSlot, MadeSlot } from '../plan-fields.ts';
import { partContext, tellsText, withoutText } from '../scenes-and-backgrounds/review-part.ts';
import { askOnce, noted, type ReviewRecord } from './check-once.ts';
import { comparedPhotos, mainPhotoId, shownPhotos } from './compared-photos.ts';
import { pictureUrl, reviewedFacts } from './shown-to-reviewer.ts';
import { askReviewer } from './wait-for-model.ts';

/**
 * Part of the context of T1 images and so of their digest: other words here make new questions of
 * checks that were already answered.
 */
const CARDS_ARE_NO_GIFTS =
  '下部真实主体每份数量以SKU结构化source_quantity/source_unit/source_specification为准；卡片仅材质/用途示意、非赠品';
/**
 * `guardQaAttempt` compares these numbers by size. After an answer in the wrong format, a changed
 * question with a higher number may be asked again, so a new format needs a larger one.
 */
const OBSERVED_QA_SCHEMA_VERSION = 2;
const CLAIMS_QA_SCHEMA_VERSION = 3;

/**
 * Lets a model compare an image with the product's photos, its texts and its SKU. Images with many photos are compared group
 * by group. Fails with a `ReviewFailure` when there is no verdict.
 */
export async function reviewSlotQuality(
  plan: ConnectorPlan,
  slot: MadeSlot,
  request: ProductionRequest,
  connector: Connector,
): Promise<SlotReview> {
  const { input, output_directory } = request;
  // The main photo is in each group, with up to three others. A main photo and seven others give
  // groups of four, four and two. A part is compared with its first reference instead of the main
  // photo.
  const groups = comparedPhotos(
    shownPhotos(slot, photosFor(plannedImage(slot), input)),
    isPart(slot) ? slot.reference_ids[0] : mainPhotoId(slot),
  );
  // Without a group there would be no answers, and `every` is true for an empty list: the image
  // would pass unseen.
  if (groups.length === 0) throw refuse('检查这张图片要对照主照片，但商品里没有，请先选一张主照片');
  const { asset } = slot;
  const image = join(output_directory, asset.path);
  const answers: SlotReviewResult[] = [];
  for (const photos of groups) {
    const context = contextOf(plan, slot, request, photos);
    // The context still has an empty `images` here, so the digests of the image and of the photos
    // have to be added. The attempt's id makes a new question of an image that was made anew.
    const question = {
      // Digests stand for the pictures: those are many megabytes.
      input_digest: writtenDigest({
        plan_id: plan.id,
        slot_id: slot.id,
        asset_sha256: asset.sha256,
        attempt_id: slot.attempt?.id ?? null,
        context,
        photos: photos.map(({ sha256 }) => sha256),
      }),
      schema_version: schemaVersion(plan, plannedDesign(slot)),
      asset_sha256: asset.sha256,
    };
    // The record is read again for each group, because the group before has just written its
    // journal. An answer is looked for among the earlier journals as well, so those of finished
    // groups are found after a restart.
    const answer = await askOnce(recordOf(plan, slot, connector), question, {
      // Runs only when the question is really going to be asked. A known answer decodes no
      // pictures.
      prepare: async () => ({ ...context, images: await picturesOf(image, asset, photos) }),
      ask: (context, asked) =>
        askReviewer(connector, plan, context, order => {
          // Starts the time limit anew just before the command goes out, so that waiting for a
          // free model doesn't use it up.
          asked();
          return connector.invoke('builder.sop_single_image_review', order);
        }),
      hasVerdict: answer => hasVerdict(answer, plan) && (!isPart(slot) || tellsText(answer)),
    });
    // The journal keeps the answer as the model gave it. The corrections are made again whenever
    // it is read from there.
    answers.push(isPart(slot) ? withoutText(answer) : corrected(answer, plan, slot));
  }
  // One group that fails is enough to fail the image. A fault that several groups name is listed
  // once.
  const review: SlotReview = {
    passed: answers.every(({ passed, anchor_verified }) => passed && anchor_verified),
    anchor_verified: answers.every(({ anchor_verified }) => anchor_verified),
    checks: { issues: [...new Set(answers.flatMap(({ checks }) => checks?.issues ?? []))] },
    batches: answers,
    planned: plannedDesign(slot),
    observed: answers.map(observedIn),
    fingerprint_observed: answers.map(answer => observedIn(answer).observed_fingerprint ?? null),
    asset_sha256: asset.sha256,
    at: new Date().toISOString(),
  };
  // A part that was made again because of `retry_issues` and now shows exactly the same faults, in
  // the same order, is marked.
  const isRepeated =
    isPart(slot) && !review.passed && isDeepStrictEqual(faultsOf({ ...slot, review }), slot.retry_issues);
  return isRepeated ? { ...review, repeats_faults: true } : review;
}

/** The design by which the image was last made. */
export function plannedDesign({ prompt_bundle, recipe }: ConnectorSlot): ImageDesign | null {
  return prompt_bundle?.planned ?? recipe?.design ?? null;
}

/** All texts that an image may have. */
export function allowedTexts(slot: ConnectorSlot): string[] {
  // The texts of a replacement count instead of the planned ones, not in addition to them.
  return slot.replacement ? linesOf(slot.replacement.copy) : (plannedDesign(slot)?.allowed_text_exact ?? []);
}

/** The mark on an image that has got one here. A model would take it for a text that wasn't planned. */
function markingOf({ asset, replacement }: ConnectorSlot): SlotReviewContext['image_plan']['local_marking'] {
  // A label that was written on the image comes before the mark of a replacement. With neither,
  // the result is undefined and the context has no `local_marking`.
  const label = asset?.auxiliary_label;
  if (label)
    return {
      text: label.text,
      source: label.source,
      purpose: '本机写入的内容来源标识，不是商品文案；仍须检查其是否遮挡商品或规格文字',
    };
  return (
    replacement && {
      text: 'AI辅助制作',
      source: replacement.ai_label_evidence,
      purpose: '本地替换图片的人工授权审计，不是服务商原任务标识',
    }
  );
}

function recordOf({ id }: ConnectorPlan, { id: slot_id }: ConnectorSlot, { plans }: Connector): ReviewRecord {
  const slot = findPicture(plans.read(id), slot_id);
  const { quality_review_attempt: last, quality_review_attempt_history: earlier = [] } = slot ?? {};
  return {
    last,
    earlier,
    // Takes the journals from the slot as it is at the time of writing, not from the ones read
    // above. A late answer may arrive after a newer check has started, and `noted` can only ignore
    // it when it sees that one.
    write: journal =>
      plans.changeSlot(id, slot_id, slot => {
        const { last, earlier } = noted(
          journal,
          slot.quality_review_attempt,
          slot.quality_review_attempt_history,
        );
        return { quality_review_attempt: last, quality_review_attempt_history: earlier };
      }),
  };
}

/** What the answer has to look like. 0 when nothing is said about that. */
export function schemaVersion(
  { design_qa_version }: ConnectorPlan,
  planned: ImageDesign | null = null,
): number {
  // Goes into the context too, so another version also changes the digest.
  if (design_qa_version !== 2) return 0;
  return planned?.evidence_contract_version === 1 ? CLAIMS_QA_SCHEMA_VERSION : OBSERVED_QA_SCHEMA_VERSION;
}

/**
 * All of this goes into the digest of the question. A value that differs from run to run, such as
 * a time, would have the same image checked and paid for again.
 */
function contextOf(
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  { input }: ProductionRequest,
  photos: PlanningSource[],
): SlotReviewContext {
  const { plan_image_id, kind, sku_ids, prompt_bundle, change_contract, replacement } = slot;
  const { copy, scene } = replacement ?? slot;
  const local_marking = markingOf(slot);
  const planned = plannedDesign(slot);
  const observed_schema_version = schemaVersion(plan, planned);
  // An image without SKUs of its own is about all of them.
  const skus = (input.form?.skus ?? []).filter(({ id }) => sku_ids.length === 0 || sku_ids.includes(id));
  return {
    name: input.name ?? '',
    facts: reviewedFacts(input),
    image_plan: {
      id: plan_image_id,
      ...(plan.v2 && { v2: true }),
      ...(slotBinding(slot) as Partial<SlotReviewContext['image_plan']>),
      kind,
      copy,
      scene,
      allowed_text_exact: allowedTexts(slot),
      design_qa_version: planned?.design_qa_version ?? null,
      count_contract: plan.count_contract,
      repair_contract: prompt_bundle?.repair_contract ?? change_contract ?? null,
      planned,
      visual_dna: planned?.visual_dna ?? null,
      fingerprint: planned?.fingerprint ?? null,
      ...(local_marking && { local_marking }),
      ...(observed_schema_version > 0 && { observed_schema_version }),
      ...(isDrawnHere(slot.production) && drawnContext(plan, slot)),
      ...(isPart(slot) && partContext(slot, photos)),
    },
    product_anchor_images: photos.map(({ asset_id, role, sku_ids = [] }) => ({ asset_id, role, sku_ids })),
    skus: skus.map(({ id, value1, value2, price, source_quantity, source_unit, source_specification }) => ({
      id,
      value1,
      value2,
      source_quantity,
      source_unit,
      source_specification,
      ...(!isPart(slot) && { price }),
    })),
    images: [],
  };
}

/** How an image was drawn here. Its texts were written on it letter by letter. */
function drawnContext(
  { style_profiles }: ConnectorPlan,
  { copy, recipe, production: { method }, image_type, asset }: ConnectorSlot,
): Partial<SlotReviewContext['image_plan']> {
  // `transform` is stored data of no fixed shape, so each value is checked or turned into a string
  // before use.
  const { text_policy = '', presentation } = (asset?.transform ?? {}) as Payload;
  const { specification } = isRecord(presentation) ? presentation : {};
  const { detail_type, cards } = recipe ?? {};
  // Spread over the general fields in `contextOf`, this `copy` replaces the planned one: the model
  // should look for the text that was really written. With a specification, the planned copy is
  // still there as `source_plan_copy`.
  return {
    copy: typeof specification === 'string' ? specification : copy,
    source_plan_copy: copy,
    local_processing: { method, text_policy: String(text_policy) },
    ...(style_profiles && { store_style: style_profiles[0]?.visual }),
    ...(image_type === 'typed_detail' && {
      detail_template: {
        detail_type,
        recipe,
        quality_rules: detail_type ? QUALITY_RULES[detail_type] : '',
        background_is_not_product: true,
      },
    }),
    ...(method === 'local_t1_template' && {
      template: { template_id: 'T1', recipe_version: 1, cards, sales_statement: CARDS_ARE_NO_GIFTS },
    }),
  };
}

async function picturesOf(
  image: string,
  { sha256 }: ImageAsset,
  photos: PlanningSource[],
): Promise<SlotReviewContext['images']> {
  // The image to be judged comes first, then the photos in the order of their group, which starts
  // with the main one. A file whose digest has changed ends the check before anything is noted or
  // asked.
  const pictures = [
    { role: 'generated', data_url: await pictureUrl(image, sha256, '要检查的图片已被改动或删除') },
  ];
  // One after the other, because a decoded photo needs much memory.
  for (const { asset_id, role, path, sha256 } of photos) {
    const data_url = await pictureUrl(path, sha256, '图文复核参考文件变化');
    pictures.push(Object.assign({ id: asset_id }, { role, data_url }));
  }
  return pictures;
}

/**
 * Whether an answer decides about an image. One that passes it, but doesn't say what it has taken it for, leaves that open:
 * nobody should pay for another image because of that.
 */
function hasVerdict(answer: SlotReviewResult, { design_qa_version }: ConnectorPlan): boolean {
  const { passed, anchor_verified, observed, checks } = answer;
  if (typeof passed !== 'boolean' || typeof anchor_verified !== 'boolean') return false;
  // `observed` may be absent when there are `checks` to read it from, but null means that the
  // model has seen nothing.
  if (observed === undefined ? checks === undefined : observed === null) return false;
  const { observed_role_id, observed_image_type } = observedIn(answer);
  // With `design_qa_version` 2, an answer of `passed: true` and empty `checks` is no verdict. The
  // same answer with `passed: false` is one.
  return !passed || design_qa_version !== 2 || Boolean(observed_role_id && observed_image_type);
}

/** What a model has taken an image for. Some answers tell it among their checks. */
function observedIn({ observed, checks = {} }: SlotReviewResult): ObservedImage {
  return observed ?? checks.observed ?? checks;
}

/** What a model overlooks: a text that isn't there, and an image that serves another purpose than the planned one. */
function corrected(answer: SlotReviewResult, plan: ConnectorPlan, slot: ConnectorSlot): SlotReviewResult {
  const { checks = {} } = answer;
  // A copy, because the answer itself may belong to a journal.
  const issues = [...(checks.issues ?? [])];
  const wanted = linesOf((slot.replacement ?? slot).copy);
  // Only an empty string says that no text was read. A model that leaves the field out has said
  // nothing about it.
  const isTextMissing = wanted.length > 0 && checks.observed_text === '';
  if (isTextMissing) issues.push(`计划要求文字，但实际图片未读到文字：${wanted.join(' ')}`);
  const { observed_role_id, observed_image_type } = observedIn(answer);
  const { role, image_type } = slotBinding(slot);
  // Role and type both have to match the plan.
  const isOther =
    plan.design_qa_version === 2 && (observed_role_id !== role || observed_image_type !== image_type);
  if (isOther) issues.push('图片表达的用途与规划不同');
  if (!isTextMissing && !isOther) return answer;
  // A correction can fail an image but never pass one. `anchor_verified` stays as it was, since
  // neither fault is about the product itself.
  return {
    ...answer,
    passed: false,
    checks: { ...checks, issues, ...(isTextMissing && { text_matches: false }) },
  };
}
