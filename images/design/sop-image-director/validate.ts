/*
 * Refuses planned images whose stored design no longer fits the product. `validateBundle` checks
 * the suite as a whole, then its slots, then the promised number of images, while `validateSlot`
 * runs the same slot check on a single image. `slotCheck` builds its lookups from the context and
 * returns a closure that goes from versions and completeness through texts, size, photos and facts
 * to the digest of the design. It throws at the first mismatch, so the order of the checks decides
 * which message a caller gets.
 */
import { CLAIM_CLASSES, EVIDENCE_MODES, type ImageDesign } from '../../../contract/images/designs.ts';
import type {
  CountContract,
  ImageFact,
  ImageInProduction,
  ImageSlot,
  PlanningSource,
} from '../../../contract/images/planned-image.ts';
import { skuImageText, sourceText } from '../../../contract/images/sku-image-wording.ts';
import { designedCopy } from '../../../contract/images/texts.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { skuValues } from '../../../contract/products/confirmed-facts.ts';
import { EXTREME } from '../../../contract/products/forbidden-words.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { validateCounts } from './how-many-images.ts';
import { METHODS, ROLE_LABELS } from './roles.ts';
import { skusIn } from './sku-images.ts';

/** The product as it is now. */
export interface DesignContext {
  facts?: ImageFact[];
  skus?: DraftSku[];
  sources?: PlanningSource[];
}

export interface DesignedSuite {
  image_system_version?: number;
  image_content_version?: number;
  images?: ImageInProduction[];
  count_contract?: CountContract | null;
}

const AGAIN = '请按当前事实自动重新规划';

/** Refuses images that aren't as the director has designed them, or that the product doesn't support any more. */
export function validateBundle(bundle: DesignedSuite, context: DesignContext): true {
  const { image_system_version, image_content_version, images, count_contract } = bundle;
  if (
    image_system_version !== 2 ||
    image_content_version !== 3 ||
    !Array.isArray(images) ||
    images.length === 0
  )
    throw refuse(`图片规划不完整。${AGAIN}`);
  // A set keeps one of each id, so three images with the ids a, b and a give 2 < 3 and are
  // refused.
  if (new Set(images.map(slot => slot?.id)).size < images.length)
    throw refuse(`图片规划里有重复的图片。${AGAIN}`);
  const check = slotCheck(context);
  for (const slot of images) check(slot);
  if (count_contract) validateCounts(count_contract, images, 'V2图片规划');
  return true;
}

export function validateSlot(slot: ImageInProduction, context: DesignContext): true {
  slotCheck(context)(slot);
  return true;
}

/** What all slots are compared with is looked up and digested once. */
function slotCheck({
  facts = [],
  skus = [],
  sources = [],
}: DesignContext): (slot: ImageInProduction) => void {
  const photos = new Map(sources.map(source => [source.asset_id, source]));
  // Facts that aren't confirmed are missing from this map. An image that relies on a fact which
  // has gone back to pending is therefore refused like one whose fact was deleted.
  const confirmed = new Map(
    facts.filter(({ status }) => status === 'confirmed').map(fact => [fact.id, fact]),
  );
  // Filled on demand and shared by the slots of a suite, because several images often rely on the
  // same fact.
  const digests = new Map<string, string>();
  const digestOf = (fact: ImageFact) => {
    const known = digests.get(fact.id) ?? evidenceDigest(fact);
    digests.set(fact.id, known);
    return known;
  };

  return slot => {
    const { recipe, width, height } = slot;
    const design = recipe?.design;
    if (slot.image_system_version !== 2 || recipe?.image_system_version !== 2 || recipe.version !== 2)
      throw refuse('V2图片计划版本不一致');
    if (
      !METHODS.includes(slot.production?.method ?? '') ||
      slot.scene_cards ||
      slot.scene_card ||
      slot.detail_visual ||
      recipe.visual
    )
      throw refuse(`图片规划太旧。${AGAIN}`);
    // Only designs of version 3 have to be complete. Others skip this check but still go through
    // the ones below.
    if (design?.version === 3 && !isComplete(slot, design)) throw refuse(`图片的设计不完整。${AGAIN}`);
    if (!design || !hasItsTexts(slot, design)) throw refuse(`图上的文字和设计不一致。${AGAIN}`);
    const ratio = design.aspect_ratio;
    // The ratio has to hold the very numbers of the image, not a reduced form: 800 by 800 passes
    // with 800:800 and fails with 1:1. A missing or zero size is refused too.
    if (!width || !height || ratio?.width !== width || ratio.height !== height)
      throw refuse('V2构图比例与图片尺寸不一致');
    const anchor = photos.get(recipe.planning_primary_asset_id ?? '');
    // A photo counts as the anchor when it is marked for planning or has the role of the primary
    // product photo. One of the two is enough.
    if (!anchor || (anchor.planning_primary !== true && anchor.role !== 'product_primary'))
      throw refuse('V2缺少当前真实商品主锚点');
    // An empty list passes. A single photo that is gone refuses the image.
    if (!Array.isArray(slot.reference_ids) || !slot.reference_ids.every(id => photos.has(id)))
      throw refuse(`图片用的照片已经删除。${AGAIN}`);
    const isCurrent = (evidence: ImageDesign['evidence_binding'][number]) => {
      const fact = confirmed.get(evidence?.fact_id);
      // Compares the content, not just the id: a fact that kept its id but got another value no
      // longer matches what the design has stored.
      return fact !== undefined && digestOf(fact) === evidenceDigest(evidence);
    };
    if (!(design.evidence_binding ?? []).every(isCurrent)) throw refuse(`图片依据的商品事实有改动。${AGAIN}`);
    // The checks above compare parts of the design with the product. This one compares the whole
    // design with the digest in its recipe, so a changed field is noticed even when the product
    // still supports it.
    if (recipe.design_digest !== canonicalDigest(design)) throw refuse(`V2冻结设计被改变，${AGAIN}`);
    if (slot.kind === 'sku') checkSku(slot, skus, photos);
  };
}

/**
 * A missing `structured` counts as null, so a fact without it and evidence that stores null give
 * the same digest.
 */
function evidenceDigest({ value, structured = null }: { value: unknown; structured?: unknown }): string {
  return canonicalDigest({ value, structured });
}

/**
 * True when the design has its fields filled and agrees with the slot, which repeats the role, its
 * label and the image type. The proof of the claim is asked for only if the design has an evidence
 * contract version and the slot doesn't wait for input.
 */
function isComplete(slot: ImageSlot, design: ImageDesign): boolean {
  const { role, role_label, pte, adjacent_difference, visual_dna } = design;
  const goals = [
    design.main_decision_task,
    design.persuasion_stage,
    design.visual_goal,
    design.text_goal,
    design.framework?.id,
    slot.image_type,
  ];
  const lists = [
    design.visual_evidence,
    design.hard_fact_text,
    design.marketing_copy,
    adjacent_difference?.required_changes,
  ];
  return (
    Object.hasOwn(ROLE_LABELS, role) &&
    design.design_qa_version === 2 &&
    slot.role === role &&
    slot.image_type === design.image_type &&
    slot.role_label === role_label &&
    slot.label === role_label &&
    goals.every(isFilled) &&
    isRecord(pte) &&
    lists.every(Array.isArray) &&
    design.visual_dna_id !== undefined &&
    design.visual_dna_id === visual_dna?.id &&
    (design.evidence_contract_version === undefined || !!slot.needs_input || provesItsClaim(design))
  );
}

/**
 * The claim class and the evidence mode must be known ones, and at least one fact must be bound.
 * An empty binding passes the comparison with the facts in `slotCheck`, so it has to be caught
 * here.
 */
function provesItsClaim(design: ImageDesign): boolean {
  return (
    design.evidence_contract_version === 1 &&
    CLAIM_CLASSES.some(known => known === design.claim_class) &&
    EVIDENCE_MODES.some(known => known === design.evidence_mode) &&
    Array.isArray(design.claim_source) &&
    Array.isArray(design.evidence_binding) &&
    design.evidence_binding.length > 0
  );
}

/**
 * The copy must equal what `designedCopy` makes of the allowed texts, so neither can be changed
 * without the other.
 */
function hasItsTexts(
  { copy, needs_input }: ImageSlot,
  { role, allowed_text_exact: texts }: ImageDesign,
): boolean {
  return (
    Object.hasOwn(ROLE_LABELS, role) &&
    Array.isArray(texts) &&
    // The image of a SKU waits with the SKU's text, whatever that is.
    texts.every(text => typeof text === 'string' && (needs_input || !EXTREME.test(text))) &&
    copy === designedCopy(texts)
  );
}

function checkSku(
  { sku_ids, copy, needs_input, recipe }: ImageSlot,
  skus: DraftSku[],
  photos: Map<string, PlanningSource>,
): void {
  // Without `sku_ids` no SKU is found, and the line below refuses before it reads the length.
  const sku = skus.find(({ id }) => id === sku_ids?.[0]);
  if (!sku || sku_ids.length !== 1) throw refuse(`有SKU图的SKU已经删除。${AGAIN}`);
  // Images that were planned earlier have one of the other two, and some of them are paid for.
  if (![skuImageText(sku), skuValues(sku), sourceText(sku)].includes(copy))
    throw refuse(`SKU图上的文字和现在的规格不一致。${AGAIN}`);
  // An image that still waits for input needn't have a photo of its SKU yet. Its SKU and its text
  // were checked all the same.
  if (needs_input) return;
  const photo = photos.get(recipe?.primary_asset_id ?? '');
  if (!photo || !skusIn(photo).includes(sku.id)) throw refuse('V2 SKU缺少本规格真实主体绑定');
}
