import type { ImageDraft, ImagePlanConfig, MaterialSelection } from '../../../contract/image-plans.ts';
import type { ImageSlot } from '../../../contract/image-suite.ts';
import { only } from '../fields.ts';
import { type PlannedProduct, skusOf } from '../planned-product.ts';
import { buildDraft } from '../sop-image-workbench/build-draft.ts';
import { operate, type Planning } from '../sop-image-workbench/index.ts';
import { newDraftSelection } from '../sop-image-workbench/sources.ts';
import { roleOf } from '../sop-image-workbench/styles.ts';
import type { SavedSlot } from './config.ts';

/** What decides how the images of a product are planned. */
type Settings = Omit<ImagePlanConfig, 'version' | 'images' | 'deleted_images'>;

const MISSING = '当前商品缺少此图片类型所需资料，请补充商品事实或对应真实素材';

/**
 * Plans a saved version again for the product as it is now. The images keep their order, and what the seller has made of
 * them is done to them once more. Removed images stay removed.
 */
export function rebuild(product: PlannedProduct, config: ImagePlanConfig, planning: Planning): ImageDraft {
  const planned = planAfresh(product, config, planning);
  const skus = new Set(skusOf(product).map(({ id }) => id));
  // The image of a SKU goes with it.
  const isWanted = ({ kind, sku_ids = [] }: SavedSlot) => kind !== 'sku' || sku_ids.every(id => skus.has(id));
  const images = config.images.filter(isWanted);
  const deleted_images = config.deleted_images.filter(isWanted);

  const fresh = pairUp([...images, ...deleted_images], planned.images, config.image_system_version === 2);
  const used = new Set(fresh.values());
  const added = planned.images.filter(slot => slot.kind === 'sku' && !used.has(slot));
  const restored = (saved: SavedSlot) => restore(saved, fresh.get(saved));
  const draft = {
    ...planned,
    images: [...images.map(restored), ...added],
    deleted_images: deleted_images.map(restored),
  };
  const patch = {
    images: [...images.map(handwork), ...added.map(handwork)],
    deleted_images: deleted_images.map(handwork),
  };
  return operate(withDraft(product, draft), { operation: 'save', patch }, planning).draft as ImageDraft;
}

/** Plans all images anew. Without a main photo, only designed images can't be planned at all: others wait for it. */
export function planAfresh(product: PlannedProduct, settings: Settings, planning: Planning): ImageDraft {
  const { image_system_version } = settings;
  const empty = buildDraft(product, {
    images: [],
    ...only(settings, [
      'style_references',
      'reference_mode',
      'style_domains',
      'style_primary_edits',
      'count_contract',
    ]),
    material_selection: currentSelection(product, settings.material_selection),
  });
  if (!image_system_version && !empty.material_selection.primary_asset_id) return empty;
  const request = { operation: 'generate', ...(image_system_version && { image_system_version }) };
  const { draft } = operate(withDraft(product, empty), request, planning);
  return { ...(draft as ImageDraft), ...only(empty, ['style_domains', 'style_primary_edits']) };
}

/** The saved choice of photos, as far as it still holds. What is missing is chosen as for a new plan. */
function currentSelection(product: PlannedProduct, saved?: MaterialSelection): MaterialSelection {
  const { sources } = product;
  const skus = skusOf(product);
  const usual = newDraftSelection(sources, skus);
  if (!saved) return usual;
  const photos = new Map(sources.map(source => [source.asset_id, source]));
  const shows = (id: string | null | undefined, sku?: string) => {
    const photo = photos.get(id ?? '');
    if (!photo || roleOf(photo, saved.asset_roles) === 'style_reference') return false;
    return !sku || !photo.sku_ids?.length || photo.sku_ids.includes(sku);
  };
  const primary_asset_id = shows(saved.primary_asset_id) ? saved.primary_asset_id : usual.primary_asset_id;
  const sku_bindings = Object.fromEntries(
    skus.flatMap(({ id }) => {
      const photo = shows(saved.sku_bindings[id], id) ? saved.sku_bindings[id] : usual.sku_bindings[id];
      return photo ? [[id, photo]] : [];
    }),
  );
  const chosen = [primary_asset_id, ...Object.values(sku_bindings)];
  const roles = Object.entries(usual.asset_roles).filter(([id]) => chosen.includes(id));
  const savedRoles = Object.entries(saved.asset_roles).filter(([id]) => photos.has(id));
  return {
    primary_asset_id,
    auxiliary_asset_ids: saved.auxiliary_asset_ids.filter(id => shows(id)),
    detail_asset_ids: saved.detail_asset_ids.filter(id => shows(id)),
    sku_bindings,
    asset_roles: Object.fromEntries([...roles, ...savedRoles]),
  };
}

/**
 * Finds the new image for each saved one. An image that shows the same comes first, then one with the same task. Every
 * suite of designed images has the same number of them, so there the last ones take the places that are left.
 */
function pairUp(saved: SavedSlot[], planned: ImageSlot[], isDesigned: boolean): Map<SavedSlot, ImageSlot> {
  const keys: ((slot: SavedSlot) => string)[] = [
    slot => `${slot.id} ${subjectOf(slot)}`,
    subjectOf,
    slot => `${slot.id} ${taskOf(slot)}`,
    taskOf,
  ];
  if (isDesigned) keys.push(slot => (slot.kind === 'sku' ? taskOf(slot) : `${slot.kind}`));
  const pairs = new Map<SavedSlot, ImageSlot>();
  const free = new Set(planned);
  for (const keyOf of keys) {
    const found = Map.groupBy(free, keyOf);
    for (const slot of saved) {
      const match = pairs.has(slot) ? undefined : found.get(keyOf(slot))?.shift();
      if (!match) continue;
      pairs.set(slot, match);
      free.delete(match);
    }
  }
  return pairs;
}

function taskOf({ kind, role, image_type, purpose, recipe = {}, sku_ids = [] }: SavedSlot): string {
  if (kind === 'sku') return JSON.stringify([kind, sku_ids.toSorted()]);
  return JSON.stringify([kind, role, image_type, purpose, recipe.theme_kind, recipe.detail_type]);
}

function subjectOf(slot: SavedSlot): string {
  return JSON.stringify([taskOf(slot), slot.selling_point_binding_id, slot.fact_ids]);
}

/** The image without the seller's texts. It asks for what is missing when the product doesn't support it any more. */
function restore(saved: SavedSlot, planned?: ImageSlot): ImageSlot {
  const kept = only(saved, ['id', 'manual', 'manual_theme']);
  if (planned) return { ...planned, ...kept };
  const { kind = 'main', width = 1024, height = 1024, order = 1, recipe = {} } = saved;
  return {
    ...only(saved, ['image_type', 'detail_type', 'purpose']),
    ...{ id: '', kind, width, height, order, recipe },
    ...{ sku_ids: [], fact_ids: [], reference_ids: [], source_refs: [], copy_entries: [] },
    copy: '',
    scene: '当前商品资料待补充',
    needs_input: true,
    needs_processing: MISSING,
    ...kept,
  };
}

/** What the seller has made of an image, as an edit. */
function handwork(slot: SavedSlot): Partial<ImageSlot> {
  return only(slot, slot.manual ? ['id', 'copy', 'reference_ids'] : ['id']);
}

function withDraft(product: PlannedProduct, image_draft: ImageDraft): PlannedProduct {
  const { preparation } = product;
  const operation_plan = { ...preparation.operation_plan, image_draft };
  return { ...product, preparation: { ...preparation, operation_plan } };
}
