/*
 * Puts one photo into one place of a product's image draft, such as the main picture, a SKU or a
 * slot, and saves the draft with it. The target is first turned into a place, and what can be
 * judged without the file is refused before the file is added. Then a role is chosen, the place's
 * entry in PLACES edits a copy of the sent draft, settleRoles checks the result, and planImages
 * and persist store it, in this order. A Binding carries the copy and the photo through the middle
 * steps.
 */
import {
  type AssetRole,
  type ImageDraft,
  type PhotoTarget,
  STYLE_ROLES,
} from '../../../contract/images/plan-draft.ts';
import type { StyleDomain } from '../../../contract/images/source-images.ts';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type { ProductView } from '../../../contract/products/listing-jobs.ts';
import { isFinished } from '../../../images/plans/sop-image-workbench/index.ts';
import { removeIfPresent } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import { planImages } from '../planned-images.ts';
import { viewProduct } from '../product-view.ts';
import type { ProductDraft } from '../record.ts';
import type { Services, Work } from '../work.ts';
import { addFile } from './add-file.ts';

/**
 * 'material_item' is no place of its own: placeOf resolves it through the purpose.
 */
type Place = Exclude<PhotoTarget['kind'], 'material_item'>;

/** A photo on its way into the draft that the seller works on. Photos are named by their assets. */
interface Binding {
  edited: ImageDraft;
  photo: string;
  /** The photo whose place it takes. */
  replaced?: string;
  role: AssetRole;
  sku_id: string;
  slot_id: string;
  domain: StyleDomain;
}

const VIEWS: AssetRole[] = ['product_front', 'product_back', 'product_side'];
/**
 * The order matters, because roleFor falls back on the first: a slot reference with no stated role
 * and no earlier photo becomes 'product_front'.
 */
const ALL: AssetRole[] = [...VIEWS, 'product_primary', 'product_detail', 'style_reference'];

/** What a photo can show in each place, the usual role first, and the refusal of others. */
const ROLES: Record<Place, [roles: AssetRole[], refusal: string]> = {
  global_primary: [['product_primary'], '商品主图用途无效'],
  sku_binding: [['product_primary'], '商品主图用途无效'],
  auxiliary: [VIEWS, '这里只能放正面、背面或侧面的照片'],
  detail: [['product_detail'], '详情素材用途无效'],
  slot_reference: [ALL, '素材用途无效'],
  style_assets: [['style_reference'], '风格素材不能绑定为商品素材'],
  style_primary: [['style_reference'], '风格素材不能绑定为商品素材'],
};

/**
 * placeOf reads the place for a 'material_item' only, but roleFor reads the role for every kind.
 * So kind 'detail' with purpose 'front' and no material_role is refused, as details don't take
 * 'product_front'.
 */
const PURPOSES: Record<NonNullable<PhotoTarget['purpose']>, [place: Place, role: AssetRole]> = {
  primary: ['global_primary', 'product_primary'],
  front: ['auxiliary', 'product_front'],
  back: ['auxiliary', 'product_back'],
  side: ['auxiliary', 'product_side'],
  detail: ['detail', 'product_detail'],
  sku: ['sku_binding', 'product_primary'],
  style: ['style_assets', 'style_reference'],
};

/**
 * Each entry changes binding.edited in place. The selection has one role for a photo, so the last
 * binding that writes it wins.
 */
const PLACES: Record<Place, (binding: Binding) => void> = {
  global_primary({ edited: { material_selection: selection }, photo, role }) {
    selection.primary_asset_id = photo;
    selection.asset_roles[photo] = role;
  },
  sku_binding({ edited: { material_selection: selection }, photo, role, sku_id }) {
    selection.sku_bindings[sku_id] = photo;
    selection.asset_roles[photo] = role;
  },
  auxiliary(binding) {
    const { material_selection: selection } = binding.edited;
    selection.auxiliary_asset_ids = withPhoto(selection.auxiliary_asset_ids, binding);
    selection.asset_roles[binding.photo] = binding.role;
  },
  detail(binding) {
    const { material_selection: selection } = binding.edited;
    selection.detail_asset_ids = withPhoto(selection.detail_asset_ids, binding);
    selection.asset_roles[binding.photo] = binding.role;
  },
  slot_reference(binding) {
    const slot = binding.edited.images.find(({ id }) => id === binding.slot_id);
    if (!slot) throw unchanged('目标图片槽位不存在');
    slot.reference_ids = withPhoto(slot.reference_ids, binding);
  },
  style_assets(binding) {
    const { edited, photo, domain } = binding;
    const references = edited.style_references[domain];
    references.asset_ids = withPhoto(references.asset_ids, binding);
    // The domain's own role is written here, not binding.role, which is 'style_reference' for both
    // style places.
    edited.material_selection.asset_roles[photo] = STYLE_ROLES[domain];
    edited.reference_mode = 'reference';
  },
  style_primary(binding) {
    const { edited, photo, domain } = binding;
    PLACES.style_assets(binding);
    edited.style_references[domain].primary_asset_id = photo;
    edited.style_primary_edits[domain] = { action: 'set', asset_id: photo, touched: true };
  },
};

/** Adds a photo for one place in the image plan, and stores it with the draft as the seller has it. All or nothing. */
export async function bindPhoto(work: Work, services: Services, files: string[]): Promise<ProductView> {
  const { job, draft, body, persist } = work;
  const { preparation } = job;
  const [file] = files;
  const target = isRecord(body.target) ? (body.target as Partial<PhotoTarget>) : {};
  const place = placeOf(target);
  if (!place || !file || files.length > 1 || !isWholeDraft(body.draft))
    throw unchanged('单项素材绑定须携带完整图片草稿');
  requireTarget(place, target, draft);
  const edited = structuredClone(body.draft);
  const stored = preparation.operation_plan?.image_draft;
  if (!stored) throw unchanged('请先创建图片规划');
  if (isFinished(stored)) throw unchanged('本版已冻结，请创建新的图片规划版本');
  // Both the draft and the request must name the stored revision. With 4 stored, a draft of 4 sent
  // with a draft_revision of 3 is refused, so that newer work isn't overwritten.
  if ([edited.revision, body.draft_revision].some(revision => revision !== stored.revision))
    throw unchanged('图片草稿版本已变化，请重新读取');

  // Comes after the checks above, so that a request refused by them leaves no file behind.
  const { attachment, copy } = await addFile(work, services, file);
  try {
    if (!attachment.dimensions) throw unchanged('请选择图片文件');
    const old = replacedPhoto(target, preparation.attachments);
    const role = roleFor(place, target, old);
    // A photo that the product had before keeps its own role and SKUs, since other places may rely
    // on them. It has to fit the place instead.
    if (copy) describe(attachment, place, role, target);
    else requireFitting(attachment, place, target);
    // The default domain only fills the field: requireTarget has refused a style place without
    // one, and no other place reads it.
    const { sku_id = '', slot_id = '', domain = 'hero' } = target;
    const photo = assetOf(attachment);
    const binding = { edited, photo, replaced: old && assetOf(old), role, sku_id, slot_id, domain };
    PLACES[place](binding);
    // Has to follow the change of the place, because it looks at what the selection uses now.
    settleRoles(binding);
    // What was confirmed or ordered stays as it is: the photo is for the images that come next.
    preparation.revision += 1;
    const { draft_revision, plan_revision } = body as Record<string, number | undefined>;
    planImages(job, draft, { operation: 'save', draft: edited, draft_revision, plan_revision });
    await persist();
  } catch (error) {
    // Without a copy, the file was the product's before and must stay. viewProduct runs outside
    // the try, because the stored draft needs the file by then.
    if (copy) await removeIfPresent(copy);
    throw error;
  }
  return viewProduct(services, job, draft);
}

/**
 * Takes the id of an attachment or of its asset. When none is named, nothing is replaced; an
 * unknown one is refused.
 */
function replacedPhoto(
  { replace_asset_id, asset_id }: Partial<PhotoTarget>,
  attachments: Attachment[],
): Attachment | undefined {
  const wanted = replace_asset_id ?? asset_id;
  if (!wanted) return undefined;
  const photo = attachments.find(({ id, asset_id }) => id === wanted || asset_id === wanted);
  if (!photo) throw unchanged('待替换素材不存在');
  return photo;
}

/** What the seller says that the photo shows, else the same as the one before. */
function roleFor(
  place: Place,
  { material_role, purpose }: Partial<PhotoTarget>,
  old: Attachment | undefined,
): AssetRole {
  const [roles, refusal] = ROLES[place];
  // A stated role that the place doesn't take is refused, not corrected. Without one, an auxiliary
  // photo that replaces a 'product_back' becomes 'product_back' too, while one that replaces a
  // 'product_detail' becomes 'product_front'.
  const stated = material_role ?? (purpose && PURPOSES[purpose]?.[1]);
  const role = stated ?? roles.find(known => known === old?.role) ?? roles[0];
  if (!role || !roles.includes(role)) throw unchanged(refusal);
  return role;
}

/** The place of a new photo says what it shows. */
function describe(
  attachment: Attachment,
  place: Place,
  role: AssetRole,
  { sku_id, domain }: Partial<PhotoTarget>,
): void {
  attachment.role = role;
  attachment.sku_ids = place === 'sku_binding' && sku_id ? [sku_id] : [];
  if (role === 'style_reference' && domain) attachment.style_domain = domain;
}

/** A photo that the product has already may show some SKUs only. */
function requireFitting(
  { sku_ids = [] }: Attachment,
  place: Place,
  { sku_id = '' }: Partial<PhotoTarget>,
): void {
  if (sku_ids.length === 0) return;
  if (place === 'global_primary') throw refuse('全局主图不能绑定已有SKU专属素材');
  // A photo for SKUs a and b fits a binding for a, but not one for c. An empty list, handled
  // above, means no limit.
  if (place === 'sku_binding' && !sku_ids.includes(sku_id)) throw unchanged('已有素材不属于目标SKU');
}

/** A photo shows the product or a style, not both. One that isn't used any more has no role in the plan. */
function settleRoles({ edited, photo, replaced, role }: Binding): void {
  const { material_selection: selection } = edited;
  const used = [
    selection.primary_asset_id,
    ...selection.auxiliary_asset_ids,
    ...selection.detail_asset_ids,
    ...Object.values(selection.sku_bindings),
  ];
  if (role === 'style_reference' && used.includes(photo))
    throw unchanged('这张图片已用作商品图，不能同时作为风格参考');
  // A replaced photo that still serves elsewhere, say for another SKU, keeps its role.
  if (replaced && replaced !== photo && !used.includes(replaced)) delete selection.asset_roles[replaced];
}

function placeOf({ kind, purpose }: Partial<PhotoTarget>): Place | undefined {
  if (kind === 'material_item') return purpose && PURPOSES[purpose]?.[0];
  // The kind comes unchecked from the request. Asking for an own key keeps inherited names such as
  // 'toString' from passing as places.
  return kind && Object.hasOwn(PLACES, kind) ? kind : undefined;
}

function requireTarget(place: Place, target: Partial<PhotoTarget>, { form }: ProductDraft): void {
  const { kind, sku_id, domain, asset_id, replace_asset_id } = target;
  if (place === 'sku_binding' && !form.skus.some(({ id }) => id === sku_id))
    throw unchanged('这个SKU已经删除');
  if (place.startsWith('style_') && !(domain && Object.hasOwn(STYLE_ROLES, domain)))
    throw unchanged('风格素材域无效');
  if (kind === 'material_item' && !isFilled(asset_id)) throw unchanged('请选择要替换的照片');
  if (replace_asset_id !== undefined && typeof replace_asset_id !== 'string')
    throw unchanged('要替换的照片已经不在这里，请重新选择');
}

/** As far as it is changed here. The image plan checks the rest. */
function isWholeDraft(draft: unknown): draft is ImageDraft {
  if (!isRecord(draft)) return false;
  const { images, material_selection, style_references, style_primary_edits } = draft;
  return Array.isArray(images) && [material_selection, style_references, style_primary_edits].every(isRecord);
}

/** A photo that is new in the list comes last. */
function withPhoto(photos: string[], { photo, replaced }: Binding): string[] {
  // When c replaces a in [a, b], the result is [b, c]. When b replaces a, it is [b], without a
  // duplicate.
  const others = photos.filter(other => other !== replaced);
  return others.includes(photo) ? others : [...others, photo];
}

/**
 * Lists, roles and bindings must all name a photo by this id, or settleRoles wouldn't find it
 * among those in use.
 */
function assetOf({ id, asset_id }: Attachment): string {
  return asset_id || id;
}

/**
 * The message ends by saying that nothing was changed, so throw it only before persist.
 */
function unchanged(reason: string) {
  return refuse(`${reason}，未修改原资料`);
}
