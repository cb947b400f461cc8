import type { ImageDraft, MaterialSelection, SourceBinding } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot, PlanningSource, StyleReferences } from '../../../contract/images/planned-image.ts';
import type { SourceImage, SourceImageRole } from '../../../contract/images/source-images.ts';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { anchorRoles, freezeSources } from '../../design/photos/sop-source-images.ts';
import { styleDomainOf } from '../../design/style-domain.ts';
import type { PlannedProduct } from '../planned-product.ts';
import { roleOf } from './photo-roles.ts';
import { noStyles } from './style-photos.ts';
import { isFinished } from './waiting-images.ts';

/** What decides which photos a plan uses, and what for. */
export type SourceSelection = Partial<MaterialSelection> & {
  images?: readonly Pick<ImageSlot, 'reference_ids'>[];
  style_references?: StyleReferences;
};

type BoundBefore = SourceImage & Partial<SourceBinding>;

/** What a draft says about its photos. */
export type DraftSources = Pick<
  ImageDraft,
  'material_selection' | 'style_references' | 'image_system_version'
>;

/** The photos of a product as a draft binds them. A photo that was bound before keeps its binding's id. */
export function sourcesSnapshot(sources: readonly BoundBefore[]): SourceBinding[] {
  const bindings = sources.map(
    (source): SourceBinding => ({
      source_revision: 0,
      source_digest: source.sha256,
      ...source,
      binding_id: source.binding_id ?? bindingId(source),
    }),
  );
  if (new Set(bindings.map(({ binding_id }) => binding_id)).size < bindings.length)
    throw refuse('同一张照片出现了两次，请把其中一张的用途改为“不用这张”');
  return bindings;
}

/** The photos that a plan uses, each with its part in the plan. */
export function projectSources(
  sources: readonly SourceImage[],
  selection: SourceSelection,
): PlanningSource[] {
  const { images = [], style_references = noStyles() } = selection;
  const wanted = new Set([
    selection.primary_asset_id,
    ...(selection.auxiliary_asset_ids ?? []),
    ...(selection.detail_asset_ids ?? []),
    ...Object.values(selection.sku_bindings ?? {}),
    ...Object.values(style_references).flatMap(({ asset_ids }) => asset_ids),
    ...images.flatMap(({ reference_ids }) => reference_ids),
  ]);
  return sourcesSnapshot(sources)
    .filter(({ asset_id }) => wanted.has(asset_id))
    .flatMap(source => project(source, selection) ?? []);
}

/** All photos that images may be made from: a fact may name one that the seller hasn't selected. */
export function usablePhotos(
  { sources }: Pick<PlannedProduct, 'sources'>,
  { material_selection, style_references }: Pick<ImageDraft, 'material_selection' | 'style_references'>,
): PlanningSource[] {
  const images = [{ reference_ids: sources.map(({ asset_id }) => asset_id) }];
  return projectSources(sources, { ...material_selection, style_references, images });
}

/**
 * The photos of a plan that came from a draft, as that draft binds them. Null when the plan came from no draft. Fails when
 * a photo that it uses isn't what it was any more.
 */
export function resolveDraftSources(
  plan: ProductPlan | undefined,
  preparation: PreparationRecord,
): PlanningSource[] | null {
  if (!plan?.image_draft_version_id) return null;
  const draft = preparation.operation_plan?.image_draft;
  if (draft?.version_id !== plan.image_draft_version_id) throw refuse('图片草稿来源版本无效');

  const { material_selection, style_references, images, reference_mode } = draft;
  const { attachments = [], material_template } = preparation;
  const photos = freezeSources(attachments, undefined, material_template?.reference_bindings);
  const selection: SourceSelection = {
    ...material_selection,
    images,
    style_references: reference_mode === 'reference' ? style_references : noStyles(),
  };
  const used = new Set(projectSources(draft.source_bindings, selection).map(({ asset_id }) => asset_id));
  const bindings = draft.source_bindings.filter(({ asset_id }) => used.has(asset_id));
  const bound = bindings.map((binding): BoundBefore => {
    const photo = photos.find(({ asset_id }) => asset_id === binding.asset_id);
    if (!photo || !isSame(photo, binding, material_selection))
      throw refuse(`照片“${binding.name}”换过、删除了或改了用途，请重新规划图片`);
    return { ...photo, path: binding.path, binding_id: binding.binding_id };
  });
  return projectSources(bound, selection);
}

/** Tells the photos that an image is made from, in the order in which an image model gets them. */
export function photosForImages(
  { material_selection, style_references, image_system_version }: DraftSources,
  sources: readonly SourceImage[],
): (slot: ImageSlot) => PlanningSource[] {
  const photos = new Map(
    sourcesSnapshot(sources).map(source => [source.asset_id, project(source, material_selection)]),
  );
  return slot => {
    const domain = styleDomainOf(slot);
    const isDesigned = [slot.image_system_version, image_system_version].includes(2);
    const [sku = '', ...otherSkus] = slot.kind === 'sku' ? slot.sku_ids : [];
    const ids = new Set([
      ...slot.reference_ids,
      ...(slot.style_ref_ids ?? []),
      ...style_references[domain].asset_ids,
      slot.kind === 'main' || isDesigned ? material_selection.primary_asset_id : null,
      otherSkus.length === 0 ? material_selection.sku_bindings[sku] : null,
    ]);
    return [...ids].flatMap(id => photos.get(id ?? '') ?? []);
  };
}

/** The photos as the images use them on which the seller still works. Null when there are none. */
export function openDraftSources(preparation: PreparationRecord): PlanningSource[] | null {
  const { operation_plan, attachments = [], material_template } = preparation;
  const draft = operation_plan?.image_draft;
  if (!draft?.image_plan_id || isFinished(draft)) return null;
  const photos = freezeSources(attachments, undefined, material_template?.reference_bindings);
  return usablePhotos({ sources: photos }, draft);
}

function bindingId({ asset_id, sha256, role, sku_ids = [] }: SourceImage): string {
  return canonicalDigest({ id: asset_id, sha256, role, sku_ids }).slice(0, 24);
}

/** Undefined when the seller doesn't want the photo to be used. */
function project(source: SourceBinding, selection: SourceSelection): PlanningSource | undefined {
  const { primary_asset_id, sku_bindings = {} } = selection;
  const planning_primary = source.asset_id === primary_asset_id;
  const sku_ids = Object.keys(sku_bindings).filter(id => sku_bindings[id] === source.asset_id);
  const role = planningRole(source, selection, planning_primary || sku_ids.length > 0);
  if (role === 'unused') return undefined;
  return { ...source, role, sku_ids, planning_primary, planning_sku_ids: sku_ids };
}

function planningRole(
  source: SourceImage,
  { asset_roles = {} }: SourceSelection,
  isSubject: boolean,
): SourceImageRole {
  if (isSubject) return 'product_primary';
  const role = roleOf(source, asset_roles);
  if (asset_roles[source.asset_id]) return role;
  return role === 'style_reference' || role === 'unused' || anchorRoles.has(role) ? role : 'product_front';
}

/** Whether a photo still is what a draft has bound. A role that the seller has chosen in the draft counts there anyway. */
function isSame(photo: SourceImage, binding: SourceBinding, { asset_roles }: MaterialSelection): boolean {
  const skus = ({ sku_ids = [] }: SourceImage) => JSON.stringify(sku_ids);
  return (
    photo.sha256 === binding.sha256 &&
    (photo.role === binding.role || Boolean(asset_roles[binding.asset_id])) &&
    skus(photo) === skus(binding)
  );
}
