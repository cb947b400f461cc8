/*
 * Answers the reviews of a single image and of a whole set from the image plan in the order,
 * without opening a picture. Either way `findRevision` comes first, so an order for an outdated
 * draft gets no verdict, and `modelAnswer` delivers the result.
 */
import type { SetReviewResult, SlotReviewResult } from '../contract/images/reviews.ts';
import { findRevision } from './drafts/records.ts';
import { MODEL_NAME, modelAnswer } from './model-answers.ts';
import type { Answers } from './sidecar.ts';

/** Stands in for a model that looks at finished images. It finds everything as it was planned. */
export const imageReviewCommands = {
  async 'builder.sop_single_image_review'({ id, revision, context }, sidecar): Promise<SlotReviewResult> {
    findRevision(sidecar.records, id, revision);
    // What is "observed" below is copied from these, so it agrees with the plan. A null
    // fingerprint becomes undefined.
    const { copy, role, image_type, fingerprint } = context.image_plan;
    const answer: SlotReviewResult = {
      passed: true,
      anchor_verified: true,
      model: MODEL_NAME,
      checks: { issues: [], text_matches: true, observed_text: copy },
      observed: {
        observed_role_id: role,
        observed_image_type: image_type,
        observed_fingerprint: fingerprint ?? undefined,
      },
    };
    return modelAnswer(answer, sidecar);
  },
  async 'builder.sop_image_review'({ id, revision, context }, sidecar): Promise<SetReviewResult> {
    findRevision(sidecar.records, id, revision);
    // One observation for each planned slot, in the plan's order. A plan without slots passes with
    // an empty list.
    const answer: SetReviewResult = {
      passed: true,
      anchor_verified: true,
      failed_slot_ids: [],
      issues: [],
      observed: {
        verdict: 'pass',
        hard_issues: [],
        slot_observations: context.image_plan.slot_ids.map(slot_id => ({ slot_id, passed: true })),
      },
    };
    return modelAnswer(answer, sidecar);
  },
} satisfies Answers;
