import type { ImageDraft, MaterialSelection } from '../../../contract/images/plan-draft.ts';
import type { CountContract, ImageSlot } from '../../../contract/images/planned-image.ts';
import { STYLE_DOMAINS } from '../../../contract/images/source-images.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import { NOT_UNDERSTOOD } from '../../../contract/recognized-messages.ts';
import { refuse } from '../../../platform/refusal.ts';
import { only } from '../fields.ts';
import { currentPlan, type PlannedProduct, skusOf } from '../planned-product.ts';
import { checkSettings } from './allowed-photos.ts';
import { type Planning, promote } from './apply-images.ts';
import { buildDraft, currentRevisions, draftDigest } from './build-draft.ts';
import { designSuite } from './designed-images.ts';
import { reconcileDraft, withCurrentImages, withPresentSettings } from './follow-product.ts';
import { newDraftSelection, presentSelection, withSkuPhotos } from './main-and-sku-photos.ts';
import { sourcesSnapshot } from './photos-in-plan.ts';
import { bindContent } from './planned-values.ts';
import { checkComplete, checkPlanned, checkSeen } from './ready-to-apply.ts';
import { withEdits } from './seller-edits.ts';
import { noStyles, settledStyles, syncStyleDomains } from './style-photos.ts';
import { layOut } from './template-images.ts';
import { validateDraft } from './validate.ts';
import { isFinished } from './waiting-images.ts';

/** What the seller does with a product's images. The revisions are those that the seller has seen. */
export interface DraftRequest {
  operation: string;
  /** Of the draft in the listing builder. */
  revision?: unknown;
  preparation_revision?: unknown;
  plan_revision?: unknown;
  draft_revision?: unknown;
  /** The changes, or the whole draft with them. */
  patch?: unknown;
  /** The same, when there is no patch. */
  draft?: unknown;
  material_selection?: unknown;
  /** 2 asks for images that are designed. */
  image_system_version?: unknown;
  count_contract?: CountContract;
}

interface DraftResult {
  draft: ImageDraft | null;
  /** The product's plan with this draft. */
  operation_plan: ProductPlanRecord;
}

/**
 * Creates, changes or promotes the draft of a product's images. Nothing is stored: the caller keeps the result. Adopted
 * texts without an id get one in the given record.
 */
export function operate(product: PlannedProduct, request: DraftRequest, planning: Planning): DraftResult {
  const { preparation } = product;
  const { operation_plan = {} } = preparation;
  const stored = operation_plan.image_draft ?? null;
  bindContent(preparation);

  switch (request.operation) {
    case 'refresh':
    case 'refresh_affected':
      throw refuse('图片规划由系统自动更新，请修改资料后由系统自动重算');
    case 'get':
      return resultOf(operation_plan, stored && reconcileDraft(product, stored));
  }
  checkRevisions(product, request, stored);
  if (request.operation === 'create')
    return resultOf(operation_plan, checked(product, stored, create(product, request, stored)));

  if (!stored) throw refuse('请先创建可编辑图片规划');
  switch (request.operation) {
    case 'save':
      return resultOf(operation_plan, checked(product, stored, edited(product, request, stored)));
    case 'generate': {
      const draft = generate(product, request, edited(product, request, stored));
      return resultOf(operation_plan, checked(product, stored, draft));
    }
    case 'apply': {
      const draft = isFinished(stored) ? stored : edited(product, request, stored);
      checkPlanned(draft);
      checkSeen(product, stored);
      const complete = checked(product, stored, draft);
      checkComplete(product, complete);
      const promoted = promote(product, complete, planning);
      return { draft: promoted.image_draft ?? null, operation_plan: promoted };
    }
    default:
      throw refuse(NOT_UNDERSTOOD, 400);
  }
}

/** Whether images that were handed over would be others today. */
export function isOutdated(product: PlannedProduct, finished: ImageDraft): boolean {
  bindContent(product.preparation);
  const { images } = withCurrentImages(product, reopened(product, finished));
  const isSame = (image: ImageSlot, place: number) =>
    image === finished.images[place] || JSON.stringify(image) === JSON.stringify(finished.images[place]);
  return images.length !== finished.images.length || !images.every(isSame);
}

function resultOf(operation_plan: ProductPlanRecord, draft: ImageDraft | null): DraftResult {
  const isUnchanged = draft === null || draft === operation_plan.image_draft;
  return { draft, operation_plan: isUnchanged ? operation_plan : { ...operation_plan, image_draft: draft } };
}

/** Refuses to change what the seller hasn't seen. */
function checkRevisions(product: PlannedProduct, request: DraftRequest, stored: ImageDraft | null): void {
  const { preparation, builder_revision } = product;
  const checks: [seen: unknown, current: number | undefined, message: string][] = [
    [stored ? request.draft_revision : undefined, stored?.revision, '图片草稿版本已变化，请重新读取'],
    [request.preparation_revision, preparation.revision, '商品资料刚刚有改动，请重新打开这个商品，再试一次'],
    [request.plan_revision, preparation.operation_plan?.revision, '图片方案已变化，请重新读取'],
    [request.revision, builder_revision, '商品资料刚刚有改动，请重新打开这个商品，再试一次'],
  ];
  for (const [seen, current = 0, message] of checks)
    if (seen !== undefined && Number(seen) !== current) throw refuse(message);
}

/** A new draft, or the finished one again so that the seller can go on with it. */
function create(product: PlannedProduct, request: DraftRequest, stored: ImageDraft | null): ImageDraft {
  const isDesigned = request.image_system_version === 2;
  // Only images that templates draw have to make room for designed ones.
  const isKept = !isDesigned || stored?.image_system_version === 2;
  if (stored && isFinished(stored) && isKept) return reopened(product, stored);

  const { operation_plan = {} } = product.preparation;
  const earlier = operation_plan.style_references ?? operation_plan.proposed?.style_references ?? noStyles();
  const style_references = syncStyleDomains(earlier, product.sources);
  const hasStyles = STYLE_DOMAINS.some(domain => style_references[domain].asset_ids.length > 0);
  const settings: Pick<ImageDraft, 'material_selection' | 'style_references' | 'reference_mode'> = {
    material_selection: firstSelection(product, stored),
    style_references,
    reference_mode: hasStyles ? 'reference' : 'none',
  };
  if (!isDesigned) return buildDraft(product, { ...settings, images: [] });
  const count_contract =
    request.count_contract ?? stored?.count_contract ?? currentPlan(product).count_contract;
  const suite = designSuite(product, { ...settings, count_contract });
  return buildDraft(product, { ...settings, ...suite });
}

function reopened(product: PlannedProduct, stored: ImageDraft): ImageDraft {
  const { state: _state, version_id: _version, promoted_at: _time, ...draft } = stored;
  return withPresentSettings(product, draft);
}

/** When several photos could be the main one, the seller's last choice holds. */
function firstSelection(product: PlannedProduct, stored: ImageDraft | null): MaterialSelection {
  const selection = newDraftSelection(product.sources, skusOf(product));
  if (selection.primary_asset_id || !stored) return selection;
  const { primary_asset_id } = presentSelection(product, stored);
  return { ...selection, primary_asset_id };
}

/** The stored draft with the seller's changes. */
function edited(product: PlannedProduct, request: DraftRequest, stored: ImageDraft): ImageDraft {
  if (isFinished(stored)) throw refuse('本版已冻结，请创建新的图片规划版本');
  const present = withPresentSettings(product, stored);
  const { patch, material_selection } = request;
  const edit = patch ?? request.draft;
  // One that names an image only says which one the client works on.
  const changed = isRecord(edit) && 'slot_id' in edit ? present : withEdits(present, edit);
  const draft = withEdits(changed, material_selection && { material_selection });
  const settled = withSkuPhotos(product, {
    ...draft,
    ...settledStyles(product, draft, present.style_primary_edits),
  });
  checkSettings(settled, product);
  return settled;
}

/** Plans all images anew. Templates fill only the images that there are. */
function generate(product: PlannedProduct, request: DraftRequest, draft: ImageDraft): ImageDraft {
  if ([request.image_system_version, draft.image_system_version].includes(2)) {
    const settings = only(draft, [
      'material_selection',
      'style_references',
      'style_primary_edits',
      'style_domains',
      'reference_mode',
    ]);
    return buildDraft(product, { ...settings, ...designSuite(product, draft) });
  }
  if (!draft.material_selection.primary_asset_id) throw refuse('请先选择一张真实产品规划主图');
  if (draft.images.length > 0) return draft;
  return buildDraft(product, layOut(product, draft), draft);
}

/** Every draft that is stored fits the product and has passed the checks. */
function checked(product: PlannedProduct, stored: ImageDraft | null, draft: ImageDraft): ImageDraft {
  const reconciled = reconcileDraft(product, {
    ...draft,
    revision: (stored?.revision ?? 0) + 1,
    base_revisions: currentRevisions(product),
    source_bindings: sourcesSnapshot(product.sources),
  });
  const result: ImageDraft = { ...reconciled, digest: draftDigest(reconciled) };
  validateDraft(result, product);
  return result;
}
