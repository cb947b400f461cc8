/*
 * Checks a draft against the product it belongs to and throws a refusal at the first problem.
 * `validateDraft` goes from the outside in: the basic shape, the size, the field names, the
 * settings and then the images. The later checks rely on the earlier ones, as `checkImages` loops
 * over `images` without asking again whether it is an array.
 */
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ContentReference, ImageSlot, ReferenceKind } from '../../../contract/images/planned-image.ts';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { confirmedFacts } from '../../../contract/products/confirmed-facts.ts';
import { refuse } from '../../../platform/refusal.ts';
import { factsOf, type PlannedProduct } from '../planned-product.ts';
import { checkDraft } from '../sop-image-plan-capacity.ts';
import { checkSettings } from './allowed-photos.ts';
import { isFinished } from './waiting-images.ts';

/**
 * The type demands an entry for each field of `ImageDraft`, so a new field that isn't listed here
 * fails to compile instead of being refused as unknown at run time.
 */
const FIELDS: Record<keyof ImageDraft, true> = {
  version: true,
  revision: true,
  base_revisions: true,
  source_bindings: true,
  description: true,
  facts: true,
  sku_display: true,
  domains: true,
  material_selection: true,
  style_references: true,
  style_domains: true,
  style_primary_edits: true,
  reference_mode: true,
  images: true,
  deleted_images: true,
  detail_plan: true,
  image_support: true,
  image_system_version: true,
  image_content_version: true,
  count_contract: true,
  design_qa_version: true,
  visual_dna: true,
  director: true,
  prompt_orchestrator_version: true,
  content_sources: true,
  preserved: true,
  digest: true,
  stale_slot_ids: true,
  refresh_failures: true,
  refresh_summary: true,
  state: true,
  version_id: true,
  promoted_at: true,
  image_plan_id: true,
  plan_name: true,
  plan_status: true,
  plan_readonly: true,
  current_revision: true,
};

const REFERENCE_KINDS: Record<ReferenceKind, true> = {
  asset: true,
  fact: true,
  sku: true,
  selling_point: true,
  audience: true,
  description: true,
};

/** Refuses a draft that is malformed or too large, or that uses what the product doesn't have. */
export function validateDraft(draft: ImageDraft, product: PlannedProduct): true {
  // `isRecord` has to come first, as the other conditions read properties of the draft. A revision
  // of 0 or an empty one is refused like a missing one.
  if (!isRecord(draft) || draft.version !== 1 || !draft.revision || !Array.isArray(draft.images))
    throw refuse('图片草稿结构无效');
  checkDraft(draft);
  // `Object.hasOwn` looks at the listed names alone. With `in`, an inherited name such as
  // `toString` would pass as a known field.
  const unknown = Object.keys(draft).filter(key => !Object.hasOwn(FIELDS, key));
  if (unknown.length > 0) throw refuse(`图片草稿含有未知内容：${unknown.join('、')}`);
  checkSettings(draft, product);
  checkImages(draft.images, product);
  return true;
}

/** An image that is marked as outdated, or that results were made from, may show what isn't so any more. */
function checkImages(images: ImageSlot[], product: PlannedProduct): void {
  // The digest of each photo as it is now, by its id. A photo that has gone gives undefined, which
  // differs from the filled digest of a reference, so removed photos are refused just like changed
  // ones.
  const photos = new Map(product.sources.map(source => [source.asset_id, source.sha256]));
  const facts = new Set(confirmedFacts(factsOf(product)).map(({ id }) => id));
  for (const slot of images) {
    const references = slot?.source_refs;
    // This comes before the exemption below, so finished and outdated images need an id and
    // well-formed references too.
    if (!isFilled(slot?.id) || !Array.isArray(references) || !references.every(isReference))
      throw refuse('图片规划里有损坏的图片，请重新规划图片');
    if (slot.needs_refresh || isFinished(slot)) continue;
    // Digests are compared for photos only. References of other kinds just need the right form.
    if (references.some(({ kind, id, digest }) => kind === 'asset' && photos.get(id) !== digest))
      throw refuse('图片草稿来源绑定已变化');
    // An image without copy entries passes, and so does an entry that names no facts. An entry
    // with two facts, one of them no longer confirmed, is refused.
    if (!(slot.copy_entries ?? []).every(({ fact_ids = [] }) => fact_ids.every(id => facts.has(id))))
      throw refuse('图片文案引用了不存在的确认事实');
  }
}

function isReference(reference: ContentReference): boolean {
  return (
    isRecord(reference) &&
    Object.hasOwn(REFERENCE_KINDS, reference.kind) &&
    isFilled(reference.id) &&
    isFilled(reference.digest)
  );
}
