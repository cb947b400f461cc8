/*
 * Has a model judge the finished images of a plan together, and keeps the verdict in the plan.
 * reviewImageSet picks one product photo as the anchor, draws the images on a contact sheet and
 * puts the question through askOnce, which records the attempt in the plan's journal fields.
 * readAnswer then turns the reply into the stored set_qa. The digest from questionOf ties the two
 * halves together: the attempt is kept under it, and isSetReviewed computes it again from the plan
 * as it is now. A pass therefore lapses as soon as an image, an attempt or a design changes.
 */
import type {
  ObservedSet,
  ReviewJournal,
  SetReview,
  SetReviewContext,
  SetReviewResult,
} from '../../../contract/images/reviews.ts';
import type { ProductionRequest } from '../../../contract/products/orders.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { sourceImages } from '../../design/photos/sop-source-images.ts';
import type { Connector } from '../connector-options.ts';
import { hasPassed } from '../image-state.ts';
import type { ConnectorPlan, MadeSlot } from '../plan-fields.ts';
import { askOnce, noted, type ReviewQuestion } from './check-once.ts';
import { mainPhotoId } from './compared-photos.ts';
import { renderContactSheet } from './contact-sheet.ts';
import { allowedTexts, plannedDesign, schemaVersion } from './image-review.ts';
import { pictureUrl, reviewedFacts } from './shown-to-reviewer.ts';
import { askReviewer } from './wait-for-model.ts';

/**
 * The type admits undefined so that a reply without a verdict can be looked up here, and isn't
 * found. An uncertain verdict counts as an answer, which readAnswer stores as failed.
 */
const VERDICTS: readonly (ObservedSet['verdict'] | undefined)[] = ['pass', 'fail', 'uncertain'];

/** Whether each image has passed, and the set as well. Then the seller can accept them. */
export function hasWhollyPassed(plan: ConnectorPlan): boolean {
  return plan.slots.every(hasPassed) && isSetReviewed(plan);
}

/** Whether the set has passed as it is now. Then it isn't checked again. Only designed images have to fit each other. */
export function isSetReviewed(plan: ConnectorPlan): boolean {
  const { v2, set_qa, set_qa_attempt } = plan;
  if (!v2) return true;
  // The status alone isn't enough. If one image is painted again after a pass, its sha256 and
  // attempt id change the digest, and the old pass no longer counts.
  return set_qa?.status === 'passed' && set_qa_attempt?.input_digest === questionOf(plan).input_digest;
}

/** Of exactly these images. */
export function questionOf(plan: ConnectorPlan): ReviewQuestion {
  const schema_version = schemaVersion(plan);
  // Images are listed in the order of the slots, so swapping two of them is a new question too.
  // The attempt id makes a repainted image count as new even if its bytes are the same.
  const input_digest = writtenDigest({
    schema_version,
    plan_id: plan.id,
    slots: plan.slots.map(({ id, asset, attempt }) => [id, asset?.sha256 ?? null, attempt?.id ?? null]),
    prompt: plan.slots.map(slot => plannedDesign(slot)?.fingerprint ?? null),
  });
  // The whole set takes the place of an image.
  return { schema_version, input_digest, asset_sha256: input_digest };
}

/** Lets a model look at all images together: at their layout, their style and their texts. */
export async function reviewImageSet(
  plan: ConnectorPlan,
  { input, output_directory }: ProductionRequest,
  connector: Connector,
): Promise<SetReview> {
  const { plans } = connector;
  // The cast checks nothing at run time, so callers must come here only once the slots have their
  // images.
  const slots = plan.slots as MadeSlot[];
  // Slots without a main photo are passed over. The first one found serves for the whole set, even
  // if later slots name another.
  const main = slots.map(mainPhotoId).find(id => id);
  const anchor = sourceImages(input).find(({ asset_id }) => asset_id === main);
  if (!anchor) throw refuse('套图复核缺少全局主锚点');
  const { set_qa_attempt: last, set_qa_attempt_history: earlier = [] } = plan;
  const record = {
    last,
    earlier,
    // Reads the attempt and its history from the plan as it is at the time of writing, not from
    // those captured above, which may be out of date after a long wait.
    write: (journal: ReviewJournal) =>
      plans.change(plan.id, ({ set_qa_attempt, set_qa_attempt_history }) => {
        const { last, earlier } = noted(journal, set_qa_attempt, set_qa_attempt_history);
        return { set_qa_attempt: last, set_qa_attempt_history: earlier };
      }),
  };
  // Drawn even if askOnce already has the answer, because readAnswer needs the sheet's path and
  // slot ids either way.
  const sheet = await renderContactSheet(plan.id, slots, output_directory);
  const answer = await askOnce<SetReviewContext, SetReviewResult>(record, questionOf(plan), {
    // A function, so the anchor is read and decoded only when askOnce wants the context. It fails
    // if the photo's file no longer matches its digest.
    prepare: async (): Promise<SetReviewContext> => ({
      name: input.name ?? '',
      facts: reviewedFacts(input),
      image_plan: describe(plan, slots),
      product_anchor_images: [
        { asset_id: anchor.asset_id, role: anchor.role, sku_ids: anchor.sku_ids ?? [] },
      ],
      skus: input.form?.skus ?? [],
      images: [
        { role: 'generated', data_url: sheet.data_url },
        {
          id: anchor.asset_id,
          role: anchor.role,
          data_url: await pictureUrl(anchor.path, anchor.sha256, '图文复核参考文件变化'),
        },
      ],
    }),
    // asked() runs right before the call, after askReviewer has read the listing's revision. If
    // that reading fails, nothing is marked as asked. When a busy model is tried again, it runs
    // again.
    ask: (context, asked) =>
      askReviewer(connector, plan, context, order => {
        asked();
        return connector.invoke('builder.sop_image_review', order);
      }),
    hasVerdict,
  });
  const set_qa = readAnswer(answer, sheet);
  // The verdict and the marks on the slots go into one change, so a passed set is never stored
  // without them. A failed set leaves the slots as they are.
  await plans.change(plan.id, ({ slots }) => ({
    set_qa,
    ...(set_qa.status === 'passed' && { slots: slots.map(slot => ({ ...slot, fits_set: true })) }),
  }));
  return set_qa;
}

/** A set that nobody says to be the product's hasn't passed. But it hasn't failed either, and the next run can ask again. */
function hasVerdict({ passed, anchor_verified, observed, checks }: SetReviewResult): boolean {
  const { verdict } = observed ?? checks?.observed ?? {};
  const isWhole = typeof passed === 'boolean' && typeof anchor_verified === 'boolean';
  // A fail counts without the two flags, since they couldn't turn it into a pass. A pass without
  // anchor_verified is no answer yet.
  return VERDICTS.includes(verdict) && (isWhole || verdict !== 'pass');
}

function readAnswer(
  { passed, anchor_verified, failed_slot_ids = [], issues = [], checks = {}, ...answer }: SetReviewResult,
  { path, slot_ids }: { path: string; slot_ids: string[] },
): SetReview {
  const observed = answer.observed ?? checks.observed ?? {};
  // Keeps the order of the sheet, and drops ids that aren't on it.
  const failed = slot_ids.filter(id => failed_slot_ids.includes(id));
  // Issues can come in three places of a reply; the same text in two of them is kept once.
  const found = [...new Set([...(observed.hard_issues ?? []), ...issues, ...(checks.issues ?? [])])];
  // Compared with true, so a missing flag doesn't pass. Even then a single issue or failed slot
  // makes the status failed.
  const isFine = observed.verdict === 'pass' && passed === true && anchor_verified === true;
  return {
    version: 2,
    status: isFine && failed.length === 0 && found.length === 0 ? 'passed' : 'failed',
    scope: 'contact_sheet',
    observed,
    set_slot_observations: observed.slot_observations ?? [],
    failed_slot_ids: failed,
    issues: found,
    contact_sheet: { kind: 'qa_only', path, source_slots: slot_ids, included_in_delivery: false },
    at: new Date().toISOString(),
  };
}

/**
 * The lists by image run in the order of the slots, so the same index means the same image in
 * each. That is why a missing design gives null in visual_dna instead of being left out.
 */
function describe(plan: ConnectorPlan, slots: MadeSlot[]): SetReviewContext['image_plan'] {
  const { id, design_qa_version, count_contract } = plan;
  const designs = slots.map(plannedDesign);
  return {
    id,
    v2: true,
    set_qa: true,
    observed_schema_version: schemaVersion(plan),
    design_qa_version,
    count_contract,
    slot_ids: slots.map(slot => slot.id),
    planned: designs,
    allowed_text_exact: [...new Set(slots.flatMap(allowedTexts))],
    visual_dna: designs.map(design => design?.visual_dna ?? null),
    single_image_qa: slots.map(({ id: slot_id, review }) => {
      const [first] = (review?.observed ?? []) as {
        observed_role_id?: string;
        observed_image_type?: string;
      }[];
      // The texts of the batches are joined without a separator: "SA" and "LE" become "SALE".
      const batches = (review?.batches ?? []) as { checks?: { observed_text?: string } }[];
      return {
        slot_id,
        passed: review?.passed === true,
        ...(design_qa_version === 2 && {
          observed_role_id: first?.observed_role_id ?? null,
          observed_image_type: first?.observed_image_type ?? null,
        }),
        observed_text: batches.map(({ checks }) => checks?.observed_text ?? '').join(''),
        observed_fingerprint: review?.fingerprint_observed?.find(found => found) ?? null,
      };
    }),
  };
}
