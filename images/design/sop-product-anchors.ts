import type { ImageInProduction, ImageSlot, PlanningSource } from '../../contract/images/planned-image.ts';
import type { DraftSku } from '../../contract/listings/drafts.ts';
import { refuse } from '../../platform/refusal.ts';
import { anchorRoles } from './photos/sop-source-images.ts';
import { skusIn } from './sop-image-director/sku-images.ts';
import { repairFor } from './sop-image-prompt-orchestrator/corrections.ts';

/** What decides how the photos of an image are chosen. */
export interface AnchorContext {
  image_system_version?: number;
  image_content_version?: number;
  form?: { skus?: Pick<DraftSku, 'id'>[] };
}

export interface SkuReferenceIssue {
  slot_id: string;
  sku_id: string;
  code: 'sku_reference_missing' | 'sku_fact_missing' | 'sku_anchor_missing';
  reason: string;
}

const NO_SKU_PHOTO = '这个SKU还没有照片，请选一张';
const LONGEST_CORRECTION = 180;

/** Whether a photo shows the product itself. One that was chosen for the whole plan does, whatever its role says. */
export function isAnchor({ role, planning_primary }: PlanningSource): boolean {
  return anchorRoles.has(role) || planning_primary === true;
}

/** Whether a photo shows the whole product. */
export function isPrimary({ role, planning_primary }: PlanningSource): boolean {
  return role === 'product_primary' || planning_primary === true;
}

export function requirePrimary(sources: PlanningSource[]): void {
  if (!sources.some(isPrimary)) throw refuse('还没有主照片。请在“基础资料”把一张照片设为主照片');
}

/** The photos that an image is made from, in the order in which an image model gets them. */
export function referencesForSlot(
  sources: PlanningSource[],
  slot: ImageSlot,
  context: AnchorContext,
): PlanningSource[] {
  const { image_system_version, image_content_version } = context;
  if (image_system_version === 2 && image_content_version === 3)
    return designedReferences(sources, slot, context);
  requirePrimary(sources);
  return image_content_version === 2
    ? templateReferences(sources, slot, context)
    : productReferences(sources, slot, context);
}

/** Tells an image model what the photos are for. Those of the product come first. Nobody asks for it yet. */
export function anchorPrompt(slot: ImageInProduction, references: PlanningSource[]): string {
  const { issues = [] } = repairFor(slot) ?? {};
  const correction = [...issues.join('；')].slice(0, LONGEST_CORRECTION).join('');
  return [
    `【真实产品参考】输入前${references.filter(isAnchor).length}张为产品锚点，其余为风格参考。`,
    '产品主体严格以锚点为准，保持结构、颜色、材质、Logo、部件数量、比例和关键细节；',
    '禁止重新设计商品、改色、改Logo、增删部件。',
    KIND_RULES[slot.kind],
    '【风格参考】仅参考构图、场景、光线、色调、营销表达，禁止据此改变产品主体。',
    correction && `上次质检不通过，须修正：${correction}`,
  ].join('');
}

const KIND_RULES: Record<ImageSlot['kind'], string> = {
  main: '主图强锁定产品，仅调整背景、光线、构图与营销场景。',
  detail: '详情图强锁定产品，可拍近景或局部，拍到的部位须与锚点一致。',
  sku: 'SKU图只展示本规格的商品，款式、颜色和件数与锚点一致，不得换成其他规格。',
};

/**
 * The SKUs whose images can't show them: the product doesn't know them, or has no photo of them. Nobody asks for it yet.
 */
export function skuReferenceIssues(
  sources: PlanningSource[],
  slots: ImageSlot[],
  context: AnchorContext,
): SkuReferenceIssue[] {
  const skuSlots = slots.filter(({ kind }) => kind === 'sku');
  return skuSlots.flatMap((slot): SkuReferenceIssue[] => {
    const { id: slot_id, sku_ids = [] } = slot;
    if (sku_ids.length === 0)
      return [
        {
          slot_id,
          sku_id: '',
          code: 'sku_reference_missing',
          reason: 'SKU图未明确关联当前SKU，不能确认同SKU真实产品主锚点',
        },
      ];
    const photos = sources.filter(source => isPrimaryOf(slot, source));
    const unknown = sku_ids.filter(id => !isCurrent(id, context));
    const lacking = sku_ids.filter(id => !shows(photos, id));
    return [
      ...unknown.map(sku_id => ({
        slot_id,
        sku_id,
        code: 'sku_fact_missing' as const,
        reason: `SKU图缺少当前商品中已确认的SKU事实：${sku_id}`,
      })),
      ...lacking.map(sku_id => ({
        slot_id,
        sku_id,
        code: 'sku_anchor_missing' as const,
        reason: NO_SKU_PHOTO,
      })),
    ];
  });
}

/** A designed image names its own photos, the main one of its plan among them. */
function designedReferences(
  sources: PlanningSource[],
  slot: ImageSlot,
  context: AnchorContext,
): PlanningSource[] {
  const { kind, sku_ids, recipe } = slot;
  const photos = namedPhotos(sources, slot, {
    none: 'V2图片缺少独立素材绑定',
    unknown: 'V2图片引用不属于当前商品素材',
  });
  const main = photos.find(({ asset_id }) => asset_id === recipe?.planning_primary_asset_id);
  if (!main || !isPrimary(main)) throw refuse('主照片换过，这张图还照着原来的。请重新规划图片');
  if (kind !== 'sku') return photos;

  const [sku = '', ...others] = sku_ids;
  const own = photos.filter(photo => isAnchor(photo) && photo.asset_id === recipe?.primary_asset_id);
  if (others.length > 0 || !isCurrent(sku, context) || !shows(own, sku))
    throw refuse('V2 SKU图片缺少本规格真实主体图');
  return photos;
}

/** An image that a template draws names its own photos, too. */
function templateReferences(
  sources: PlanningSource[],
  slot: ImageSlot,
  context: AnchorContext,
): PlanningSource[] {
  const noPhoto = '这张图没有可以用的商品照片，请重新选择照片';
  const photos = namedPhotos(sources, slot, {
    none: '这张图还没有商品照片，请重新规划图片',
    unknown: noPhoto,
  });
  const primary = photos.filter(photo => isPrimaryOf(slot, photo));
  if (primary.length === 0) throw refuse(noPhoto);
  const [sku = ''] = slot.sku_ids;
  if (slot.kind === 'sku' && !(isCurrent(sku, context) && shows(primary, sku))) throw refuse(NO_SKU_PHOTO);
  return photos;
}

/** Any other image is made from all photos of the product or of its SKUs, and only chooses those that show a style. */
function productReferences(
  sources: PlanningSource[],
  { kind, sku_ids, reference_ids = [] }: ImageSlot,
  context: AnchorContext,
): PlanningSource[] {
  let anchors = sources.filter(isAnchor);
  if (kind === 'sku') {
    if (sku_ids.length === 0 || !sku_ids.every(id => isCurrent(id, context)))
      throw refuse('这张图的SKU已经删除，请重新规划图片');
    anchors = anchors.filter(photo => skusIn(photo).length === 0 || sku_ids.some(id => shows([photo], id)));
    // The main photo may show another SKU.
    const hasOwn = anchors.some(photo => isPrimary(photo) || sku_ids.some(id => shows([photo], id)));
    if (!hasOwn) throw refuse(NO_SKU_PHOTO);
  }
  const styles = sources.filter(
    source =>
      !isAnchor(source) &&
      source.role !== 'unused' &&
      (reference_ids.length === 0 || reference_ids.includes(source.asset_id)),
  );
  return [...anchors.filter(isPrimary), ...anchors.filter(photo => !isPrimary(photo)), ...styles];
}

function namedPhotos(
  sources: PlanningSource[],
  { reference_ids = [] }: ImageSlot,
  messages: { none: string; unknown: string },
): PlanningSource[] {
  if (reference_ids.length === 0 || new Set(reference_ids).size < reference_ids.length)
    throw refuse(messages.none);
  return reference_ids.map(id => {
    const photo = sources.find(({ asset_id }) => asset_id === id);
    if (!photo) throw refuse(messages.unknown);
    return photo;
  });
}

/** The seller may have an image made from another photo of the product. Its recipe names that photo. */
function isPrimaryOf({ recipe }: ImageSlot, photo: PlanningSource): boolean {
  return isPrimary(photo) || (isAnchor(photo) && photo.asset_id === recipe?.primary_asset_id);
}

function isCurrent(sku: string, { form }: AnchorContext): boolean {
  return form?.skus?.some(({ id }) => id === sku) === true;
}

function shows(photos: PlanningSource[], sku: string): boolean {
  return photos.some(photo => skusIn(photo).includes(sku));
}
