import { canonicalJson } from '../../contract/canonical-json.ts';
import type {
  ComponentRef,
  LineageRecord,
  LineageRequirement,
  SourceRef,
} from '../../contract/images/lineage.ts';
import type { SourceImage } from '../../contract/images/source-images.ts';
import { asList, isRecord } from '../../contract/payload.ts';
import type { DeliveredAsset, UsedPicture } from '../../contract/products/orders.ts';
import { isDigest, writtenDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';

/** An image as it was planned and made. */
interface MadeSlot {
  reference_ids?: string[];
  recipe?: unknown;
  content_digest?: string;
  production?: { source_asset_id?: string };
  attempt?: { id?: string; body_hash?: string; input_images?: { asset_id: string }[] };
  task_id?: string;
  provider_request_id?: string;
}

/** The role of the photo that all images follow may be another one than its own, which is the `source_role` then. */
type Photo = Partial<Pick<SourceImage, 'asset_id' | 'id' | 'sha256' | 'sku_ids'>> & {
  role?: string;
  source_role?: string;
};
type Asset = Pick<DeliveredAsset, 'sha256'> & Partial<DeliveredAsset>;
type Renderer = Pick<LineageRecord, 'renderer_id' | 'renderer_version'>;

const PROVIDER = renderer('provider-output-normalizer', '1');
const SKU_WITH_STYLE = renderer('sop-local-sku-standardizer-style', '2');
const LOCAL_RENDERERS = new Map<unknown, Renderer>([
  ['local_sku_standardization', renderer('sop-local-sku-standardizer', '3')],
  ['local_standard_hero', renderer('sop-local-standard-hero', '1')],
  ['local_t1_template', renderer('sop-t1-template-renderer', '1')],
  ['local_marketing_v2', renderer('sop-marketing-v2-renderer', '2')],
  ['local_detail_template', renderer('sop-detail-template-renderer', '1')],
]);

/** What the images of an order are traced back to. */
export function requirement({ source_images = [] }: { source_images?: Photo[] }): LineageRequirement {
  return { schema_version: 1, required: true, frozen_source_refs: source_images.map(sourceRef) };
}

/** The record of an image that was just made. `references` are the photos of its plan. */
export function create(slot: MadeSlot, asset: Asset, references: Photo[]): LineageRecord {
  const { recipe, attempt, content_digest = null } = slot;
  return {
    schema_version: 1,
    source_refs: usedPhotos(slot, asset, references.map(sourceRef)),
    recipe_digest: writtenDigest(recipe ?? { content_digest }),
    component_refs: componentRefs(asset),
    transform: asset.transform ?? null,
    ...rendererOf(asset),
    attempt: attempt
      ? {
          id: attempt.id ?? null,
          body_hash: attempt.body_hash ?? null,
          task_id: slot.task_id ?? null,
          provider_request_id: slot.provider_request_id ?? null,
        }
      : null,
    output_sha256: asset.sha256,
  };
}

/** Fails when an image has no record, or one that doesn't lead from the photos of its order to this image. */
export function validate(asset: Asset, source_images: Photo[] = []): LineageRecord {
  const { lineage, recipe, transform } = asset;
  if (!lineage) throw refuse('图片回执缺少lineage记录');
  if (!isLineage(lineage)) throw refuse('图片回执lineage记录不完整');
  if (lineage.output_sha256 !== asset.sha256) throw refuse('图片回执lineage与交付的图片文件不一致');
  const frozen = source_images.map(sourceRef);
  if (!lineage.source_refs.every(ref => frozen.some(photo => same(photo, sourceRef(ref)))))
    throw refuse('图片回执lineage来源或SHA与冻结请求不一致');
  const { renderer_id, renderer_version } = lineage;
  if (!same({ renderer_id, renderer_version }, rendererOf(asset)))
    throw refuse('图片回执lineage与图片的制作方式不一致');
  requirePhotos(asset, lineage.source_refs, frozen);
  if (recipe && lineage.recipe_digest !== writtenDigest(recipe)) throw refuse('图片回执lineage配方摘要变化');
  if (transform && !same(transform, lineage.transform)) throw refuse('图片回执lineage图像处理记录不一致');
  const expected = componentRefs(asset);
  const { component_refs: components } = lineage;
  if (
    components.length !== expected.length ||
    !components.every(component => expected.some(part => same(part, component)))
  )
    throw refuse('图片回执lineage组件引用不一致');
  return lineage;
}

function isLineage(value: unknown): value is LineageRecord {
  if (!isRecord(value)) return false;
  const { schema_version, source_refs, component_refs, recipe_digest, renderer_id } = value;
  return (
    schema_version === 1 &&
    Array.isArray(source_refs) &&
    source_refs.length > 0 &&
    source_refs.every(isRecord) &&
    Array.isArray(component_refs) &&
    component_refs.every(isComponent) &&
    typeof recipe_digest === 'string' &&
    typeof renderer_id === 'string'
  );
}

function isComponent(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { type, id, sha256 } = value;
  return typeof type === 'string' && typeof id === 'string' && (sha256 === null || isDigest(sha256));
}

/** Fails when the photos that an image says it was made from aren't in its record. */
function requirePhotos(asset: Asset, used: SourceRef[], frozen: SourceRef[]): void {
  const { source_asset_id, source_sha256 } = asset;
  const isUsed = (id: unknown, sha256: unknown) => used.some(ref => ref.id === id && ref.sha256 === sha256);
  if (source_asset_id && !isUsed(source_asset_id, source_sha256))
    throw refuse('图片回执lineage主体来源不一致');
  // The picture on a card may have been made for it. Then there is a receipt instead of a photo.
  const receipts = records(asset.scene_card_receipts);
  const isMade = ({ card_id, asset_id, asset_sha }: Record<string, unknown>) =>
    !frozen.some(({ id }) => id === asset_id) &&
    receipts.some(receipt => receipt.card_id === card_id && receipt.asset_sha === asset_sha);
  const cards = records(asset.card_sources).filter(card => !isMade(card));
  if (!cards.every(({ asset_id, asset_sha }) => isUsed(asset_id, asset_sha)))
    throw refuse('图片回执lineage卡片来源不一致');
}

function usedPhotos(slot: MadeSlot, asset: Asset, photos: SourceRef[]): SourceRef[] {
  const { reference_ids = [], production, attempt, recipe } = slot;
  const cards = [...records(isRecord(recipe) && recipe.cards), ...records(asset.card_sources)];
  const ids = [
    ...reference_ids,
    production?.source_asset_id,
    asset.source_asset_id,
    ...[...(attempt?.input_images ?? []), ...cards].map(({ asset_id }) => asset_id),
  ];
  return [...new Set(ids)].flatMap(id => photos.find(photo => photo.id === id) ?? []);
}

function sourceRef({ asset_id, id, sha256 = '', role, source_role, sku_ids = [] }: Photo): SourceRef {
  return { id: asset_id || id || '', sha256, role: source_role ?? role ?? 'unknown', sku_ids };
}

/** What was put into an image beside the photo of the product. */
function componentRefs(asset: Asset): ComponentRef[] {
  const { card_sources, scene_card_receipts, detail_visual_receipts, background_sha256 } = asset;
  const refs = (type: ComponentRef['type'], parts: UsedPicture[] | undefined) =>
    (records(parts) as UsedPicture[]).map(({ card_id, id, asset_id, asset_sha, output_sha256, sha256 }) => ({
      type,
      id: String(card_id ?? id ?? asset_id),
      sha256: asset_sha ?? output_sha256 ?? sha256 ?? null,
    }));
  return [
    ...refs('card_source', card_sources),
    ...refs('scene_card_receipt', scene_card_receipts),
    ...refs('detail_visual_receipt', detail_visual_receipts),
    ...(background_sha256
      ? refs('detail_background', [{ id: 'background', sha256: background_sha256 }])
      : []),
  ];
}

function rendererOf({ source, transform }: Asset): Renderer {
  const isStyled = isRecord(transform) && transform.style_palette_version === 2;
  if (source === 'local_sku_standardization' && isStyled) return SKU_WITH_STYLE;
  return LOCAL_RENDERERS.get(source) ?? PROVIDER;
}

function renderer(renderer_id: string, renderer_version: string): Renderer {
  return { renderer_id, renderer_version };
}

function records(value: unknown): Record<string, unknown>[] {
  return asList(value).filter(isRecord);
}

function same(one: unknown, other: unknown): boolean {
  return canonicalJson(one) === canonicalJson(other);
}
