import type { AssetRole, ImageDraft } from '../../../contract/images/plans.ts';
import { STYLE_DOMAINS } from '../../../contract/images/source-images.ts';
import type { ContentReference, ImageSlot, ReferenceKind } from '../../../contract/images/suite.ts';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { confirmedFacts } from '../../../contract/products/fact-texts.ts';
import { refuse } from '../../../platform/refusal.ts';
import { factsOf, type PlannedProduct, skusOf } from '../planned-product.ts';
import { checkDraft } from '../sop-image-plan-capacity.ts';
import { roleOf, showsProduct } from './photo-roles.ts';
import { isFinished } from './waiting-images.ts';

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

const ASSET_ROLES: Record<AssetRole, true> = {
  product_primary: true,
  product_front: true,
  product_back: true,
  product_side: true,
  product_detail: true,
  style_reference: true,
  main_reference: true,
  detail_reference: true,
  sku_reference: true,
  unused: true,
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
  if (!isRecord(draft) || draft.version !== 1 || !draft.revision || !Array.isArray(draft.images))
    throw refuse('图片草稿结构无效');
  checkDraft(draft);
  const unknown = Object.keys(draft).filter(key => !Object.hasOwn(FIELDS, key));
  if (unknown.length > 0) throw refuse(`图片草稿含有未知内容：${unknown.join('、')}`);
  checkSettings(draft, product);
  checkImages(draft.images, product);
  return true;
}

/** Checks what the seller uses the product's photos for. */
export function checkSettings(
  { material_selection, style_references }: ImageDraft,
  product: PlannedProduct,
): void {
  const { primary_asset_id, auxiliary_asset_ids, detail_asset_ids, sku_bindings, asset_roles } =
    material_selection;
  const photos = new Map(product.sources.map(source => [source.asset_id, source]));
  const isStyle = (id: string) => {
    const photo = photos.get(id);
    return photo !== undefined && roleOf(photo, asset_roles) === 'style_reference';
  };
  const isUsable = (id: string) => {
    const photo = photos.get(id);
    return photo !== undefined && showsProduct(photo, asset_roles);
  };

  for (const domain of STYLE_DOMAINS) {
    const { asset_ids, primary_asset_id: primary } = style_references[domain];
    if (!asset_ids.every(id => photos.has(id))) throw refuse('图片分域引用了不存在的来源');
    if (!asset_ids.every(isStyle)) throw refuse('这里只能选用途为“风格参考”的照片');
    if (primary !== null && !asset_ids.includes(primary)) throw refuse('风格主参考必须来自当前域集合');
  }
  if (primary_asset_id !== null && !isUsable(primary_asset_id))
    throw refuse('图片真实主锚点必须来自当前商品素材');
  for (const [id, role] of Object.entries(asset_roles))
    if (!photos.has(id) || (role !== null && !Object.hasOwn(ASSET_ROLES, role)))
      throw refuse('素材用途映射无效');
  if (![...auxiliary_asset_ids, ...detail_asset_ids, ...Object.values(sku_bindings)].every(isUsable))
    throw refuse('这里只能用商品照片，不能用风格参考或不用的照片');

  const skus = new Set(skusOf(product).map(({ id }) => id));
  for (const [sku, id] of Object.entries(sku_bindings)) {
    if (!skus.has(sku)) throw refuse('这张照片的SKU已经删除，请重新打开这个商品');
    const photo = photos.get(id);
    if (photo?.sku_ids?.length && !photo.sku_ids.includes(sku))
      throw refuse(`照片“${photo.name}”是别的SKU的，请选这个SKU自己的照片`);
  }
}

/** An image that is marked as outdated, or that results were made from, may show what isn't so any more. */
function checkImages(images: ImageSlot[], product: PlannedProduct): void {
  const photos = new Map(product.sources.map(source => [source.asset_id, source.sha256]));
  const facts = new Set(confirmedFacts(factsOf(product)).map(({ id }) => id));
  for (const slot of images) {
    const references = slot?.source_refs;
    if (!isFilled(slot?.id) || !Array.isArray(references) || !references.every(isReference))
      throw refuse('图片规划里有损坏的图片，请重新规划图片');
    if (slot.needs_refresh || isFinished(slot)) continue;
    if (references.some(({ kind, id, digest }) => kind === 'asset' && photos.get(id) !== digest))
      throw refuse('图片草稿来源绑定已变化');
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
