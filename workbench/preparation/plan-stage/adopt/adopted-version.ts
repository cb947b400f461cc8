import type { ImageDraft } from '../../../../contract/images/plan-draft.ts';
import type { SourceImage } from '../../../../contract/images/source-images.ts';
import { asText } from '../../../../contract/payload.ts';
import type {
  AdoptedImageProfile,
  AdoptedVersion,
  ProductPlan,
  ProductPlanRecord,
} from '../../../../contract/products/plan.ts';
import type { ExecutionReadyPlan, PlanProvenance } from '../../../../contract/products/plan-readiness.ts';
import type { WithFields } from '../../../../contract/with-fields.ts';
import { imageSnapshots } from '../../../../images/design/photos/sop-source-images.ts';
import { isAdopted } from '../../../../images/plans/planned-product.ts';
import { isFinished, withoutImages } from '../../../../images/plans/sop-image-workbench/index.ts';
import { same } from '../../../../platform/digest.ts';
import { takeSnapshot } from '../../../plan/adopted-draft.ts';
import { planning, withCurrentSkus } from '../../../plan/current-skus.ts';
import { planHash } from '../../../plan/plan-hashes.ts';
import {
  executionReadyPlan,
  PLAN_PROVENANCE,
  transitionExecutionReady,
} from '../../../plan/sop-product-plan/index.ts';
import { titleDecision } from '../../adopted-texts.ts';
import { followPhotos, withImageDraft } from '../../planned-images.ts';
import type { ProductDraft } from '../../record.ts';
import { LONGEST_DIRECTION, MOST_DIRECTIONS } from '../../save/allowed-values.ts';
import { planVersionId } from '../revise.ts';
import { hasNewImages } from './changed-since-adoption.ts';
import { unchangedPhotos } from './photos.ts';
import type { Adoption } from './plan-to-adopt.ts';

/** The marks of each kind of version. */
const VERSIONS = {
  full: {},
  plan_only: { product_plan_only: true, freeze_mode: 'product_plan_only' },
  listing_draft: { product_plan_only: true, freeze_mode: 'product_plan_only', listing_draft: true },
  image_only: { product_plan_only: true, freeze_mode: 'image_only' },
} as const satisfies Record<string, Partial<AdoptedVersion>>;

/** What is noted of every adopted plan. */
type AdoptedRecord = WithFields<
  ProductPlanRecord,
  'state' | 'request_digest' | 'proposed' | 'adopted' | 'adopted_at' | 'adopted_rule_hits'
>;

/** Without a version, no listing is linked to the plan. */
export type VersionKind = keyof typeof VERSIONS | 'none';

interface Frozen {
  adopted: ProductPlan;
  adopted_at: string;
  draft: ProductDraft;
  kind: keyof typeof VERSIONS;
  image_profile?: AdoptedImageProfile;
}

const LAST_STEP = 4;
/** No part ends between the two halves of a character. */
const DIRECTION_PARTS = new RegExp(`[^]{1,${LONGEST_DIRECTION}}(?![\\uDC00-\\uDFFF])`, 'g');

/** Records the plan as it is adopted, with the draft that it belongs to. */
export function freezePlan(
  adoption: Adoption,
  draft: ProductDraft,
  kind: VersionKind,
  image_profile?: AdoptedImageProfile,
): void {
  const { work, record, plan, hits } = adoption;
  const { preparation } = work.job;
  const adopted_at = new Date().toISOString();
  const adopted = kind === 'image_only' ? imagesAlone(adoption, draft) : wholeListing(adoption, draft);
  // The images in it may just have followed the draft.
  const {
    filled_draft: _filled,
    adopted_version: _earlier,
    product_plan_only: _marked,
    execution_status: _progress,
    error: _failure,
    image_anchor_reclassification,
    ...kept
  } = preparation.operation_plan ?? record;
  const adoptedRecord: AdoptedRecord = {
    ...kept,
    state: '已采用方案',
    // The next request for a proposal is a new one.
    request_digest: '',
    proposed: withoutImages(plan),
    adopted,
    adopted_at,
    adopted_rule_hits: hits.map(hit => ({ ...hit, confirmed_at: adopted_at })),
    ...(kind !== 'none' && versionOf(adoption, { adopted, adopted_at, draft, kind, image_profile })),
    ...(isAdopted(record) &&
      image_anchor_reclassification &&
      ({ image_anchor_reclassification } satisfies ProductPlanRecord)),
  };
  preparation.operation_plan = adoptedRecord;
  preparation.workflow = { ...preparation.workflow, step: LAST_STEP };
  const { direction, direction_fields } = preparation;
  const isSame = direction === adopted.direction;
  // The seller's own words stay: those that the direction consists of, and a direction that is newer than the ordered images.
  const isOwn = isSame ? direction_fields?.other?.length : isAdopted(record);
  if (kind === 'image_only' || !adopted.direction || isOwn) return;
  const other = (adopted.direction.match(DIRECTION_PARTS) ?? []).slice(0, MOST_DIRECTIONS);
  preparation.direction = adopted.direction;
  preparation.direction_fields = { ...direction_fields, other };
}

/** The id of the version that is adopted. Its check has the same. */
export function versionId({ work, record }: Adoption): string {
  return asText(record.execution_ready_plan?.plan_version_id) || planVersionId(work.job, record.revision);
}

/** The listing's texts stay the draft's own until they are adopted, too. */
function imagesAlone({ work, plan, product }: Adoption, { form }: ProductDraft): ProductPlan {
  const { title, description } = form;
  const { direction } = work.job.preparation;
  return {
    ...plan,
    title,
    description,
    direction,
    title_decision: titleDecision(title, { source: 'current_builder', ...plan.title_decision }),
    ...photosOf(product.sources),
  };
}

function wholeListing({ work, record, plan, product }: Adoption, draft: ProductDraft): ProductPlan {
  const { form } = draft;
  const { item_code } = product;
  // Images that were ordered stay as they are, with all that they are made from.
  if (isAdopted(record)) return withCurrentSkus(plan, { form, item_code });
  // Those on which the seller works show the texts that the draft has just got.
  followPhotos(work.job, draft);
  const { image_draft } = work.job.preparation.operation_plan ?? {};
  const pictured = image_draft && !isFinished(image_draft) ? withImageDraft(plan, image_draft) : plan;
  const listing = withCurrentSkus(pictured, { form, item_code });
  const { preparation } = work.job;
  const { images } = planning.capture(listing, { preparation, form });
  return {
    ...listing,
    // The draft has just got the texts that the images were planned with. What was outdated before still is.
    images: images?.map((image, index) => {
      const before = listing.images?.[index];
      return before?.needs_refresh ? before : image;
    }),
    ...photosOf(keptPhotos(record.adopted, listing, image_draft, product.sources) ?? product.sources),
  };
}

/** When only texts are adopted anew, the images stay as they are, with all that they were made from. */
function keptPhotos(
  earlier: ProductPlan | undefined,
  listing: ProductPlan,
  images: ImageDraft | undefined,
  photos: SourceImage[],
): SourceImage[] | undefined {
  if (!earlier?.images?.length || hasNewImages(earlier, images)) return undefined;
  const styles = [earlier, listing].map(({ style_references = null }) => style_references);
  return same(styles[0], styles[1]) ? unchangedPhotos(earlier, photos) : undefined;
}

function photosOf(source_images: SourceImage[]): ProductPlan {
  return { source_images, ...imageSnapshots(source_images) };
}

function versionOf(
  adoption: Adoption,
  { adopted, adopted_at, draft, kind, image_profile }: Frozen,
): WithFields<ProductPlanRecord, 'adopted_version' | 'execution_ready_plan'> {
  const { work, record } = adoption;
  const id = versionId(adoption);
  const isFull = kind === 'full';
  const adopted_version: AdoptedVersion = {
    id,
    revision: record.revision,
    adopted_at,
    plan_hash: planHash(adopted),
    builder_id: work.job.builder_id,
    ...VERSIONS[kind],
    ...(image_profile && ({ image_profile } satisfies Partial<AdoptedVersion>)),
    builder_snapshot: takeSnapshot(adopted, draft.form, isFull),
  };
  const checked = record.execution_ready_plan;
  if (isFull && checked) return { adopted_version, execution_ready_plan: adoptedRecord(checked) };
  return { adopted_version, execution_ready_plan: uncheckedRecord(id), product_plan_only: true };
}

function adoptedRecord(checked: ExecutionReadyPlan): ExecutionReadyPlan {
  const ready = transitionExecutionReady(checked, 'execution_ready', checked.readiness);
  return transitionExecutionReady(ready, 'adopted');
}

/** A plan without its stores was never checked as a whole. */
function uncheckedRecord(planVersionId: string): WithFields<ExecutionReadyPlan, 'product_plan_only'> {
  const product_plan_only = true;
  const provenance: PlanProvenance = {
    ...PLAN_PROVENANCE,
    source: 'product_plan.adopt',
    product_plan_only,
  };
  return { ...executionReadyPlan({ planVersionId, provenance }), product_plan_only };
}
