/*
 * Keeps several named versions of a product's image plan and moves between them. Both steps raise
 * the preparation's revision, change the job in memory and persist last, so a refusal on the way
 * stores nothing. A finished plan can be saved under another name, but not edited on the way.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { NamedImagePlan } from '../../../contract/images/saved-plans.ts';
import { asText } from '../../../contract/payload.ts';
import { lookupOperation, saveAs, switchTo } from '../../../images/plans/sop-image-plan-library/index.ts';
import { isFinished, withEdits } from '../../../images/plans/sop-image-workbench/index.ts';
import { same } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { planning } from '../../plan/current-skus.ts';
import { planImages, plannedProduct } from '../planned-images.ts';
import { assertEditVersions, requireEditable, type Step } from '../work.ts';
import { saveAsDigest } from './digests.ts';
import { type Outcome, requestedEdit } from './edit-images.ts';

/** Saves the images as a version with a new name. The same request again leads to the same version. */
export const saveVersion: Step<Outcome> = async (work): Promise<Outcome> => {
  const { job, draft, body, persist } = work;
  const { preparation } = job;
  const earlier = lookupOperation(preparation, body.operation_id);
  // Comes before the check of the versions, because the first run has already raised the revision
  // that a repeated request was sent with.
  if (earlier) {
    requireSameRequest(earlier, body);
    // When the version is still the active one, nothing is changed or stored. Otherwise the repeat
    // switches back to it, which counts as a change of its own.
    if (earlier.image_plan_id === preparation.active_image_plan_id) return { idempotent: true };
    requireEditable(job);
    preparation.revision += 1;
    switchTo(plannedProduct(job, draft), earlier.image_plan_id);
    await persist();
    return { idempotent: true };
  }
  assertEditVersions(work);

  preparation.revision += 1;
  const images = preparation.operation_plan?.image_draft;
  const edits = body.patch ?? body.draft;
  // Edits go into the draft before it is saved as a version. That is why saveAs reads image_draft
  // again below, instead of taking the one from above.
  if (images && isFinished(images)) requireUnchanged(images, edits, '历史冻结规划不可修改，原成果已保留');
  else if (edits) planImages(job, draft, { ...requestedEdit(work), operation: 'save' });
  const { plan } = saveAs(
    plannedProduct(job, draft),
    preparation.operation_plan?.image_draft,
    body,
    planning,
  );
  // Has to be set before persisting: a repeat of this request is compared with it.
  plan.save_as_digest = saveAsDigest(edits);
  await persist();
  return {};
};

/** Goes on with another version. The images as they are now stay in theirs. */
export const switchVersion: Step<Outcome> = async ({ job, draft, body, persist }) => {
  const target = body.image_plan_id ?? body.plan_id;
  if (!target) throw refuse('请先选择要使用的图片规划', 400);
  job.preparation.revision += 1;
  switchTo(plannedProduct(job, draft), target);
  await persist();
  return {};
};

/** Fails when a client wants to change images that were handed over. It may send them as they are. */
export function requireUnchanged(images: ImageDraft, edits: unknown, refusal: string): void {
  if (!same(withEdits(images, edits), images)) throw refuse(refusal);
}

/**
 * A field that the repeat leaves out counts as unchanged. Names are compared trimmed, so ' A '
 * matches a version called 'A'.
 */
function requireSameRequest(
  version: NamedImagePlan,
  { plan_name, description, patch, draft }: Payload,
): void {
  const edits = patch ?? draft;
  const isSame =
    (plan_name === undefined || asText(plan_name).trim() === version.plan_name) &&
    (description === undefined || asText(description).trim() === version.description) &&
    (!edits || saveAsDigest(edits) === version.save_as_digest);
  if (!isSame) throw refuse('本次另存内容已变化，请保留编辑并重新打开另存对话框');
}
