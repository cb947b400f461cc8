/*
 * Refuses a draft whose photo settings don't fit the product, by throwing at the first rule that
 * is broken. What a photo may be used for depends on its role, which is worked out from the photo
 * together with the draft's own asset_roles. Style references and product photos are checked
 * against separate rules, and SKU bindings are also checked against the product's present SKUs.
 */
import type { AssetRole, ImageDraft } from '../../../contract/images/plan-draft.ts';
import { STYLE_DOMAINS } from '../../../contract/images/source-images.ts';
import { refuse } from '../../../platform/refusal.ts';
import { type PlannedProduct, skusOf } from '../planned-product.ts';
import { roleOf, showsProduct } from './photo-roles.ts';

/**
 * Written as a record so that the compiler asks for an entry when AssetRole gets another role.
 */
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

  // Existence is checked before the role, because an unknown photo fails isStyle as well and would
  // get the wrong message. An empty domain passes, but only with null as its primary.
  for (const domain of STYLE_DOMAINS) {
    const { asset_ids, primary_asset_id: primary } = style_references[domain];
    if (!asset_ids.every(id => photos.has(id))) throw refuse('图片分域引用了不存在的来源');
    if (!asset_ids.every(isStyle)) throw refuse('这里只能选用途为“风格参考”的照片');
    if (primary !== null && !asset_ids.includes(primary)) throw refuse('风格主参考必须来自当前域集合');
  }
  if (primary_asset_id !== null && !isUsable(primary_asset_id))
    throw refuse('图片真实主锚点必须来自当前商品素材');
  // A null role is accepted for a photo that exists. Own keys are looked up, so an inherited name
  // such as toString is no role.
  for (const [id, role] of Object.entries(asset_roles))
    if (!photos.has(id) || (role !== null && !Object.hasOwn(ASSET_ROLES, role)))
      throw refuse('素材用途映射无效');
  if (![...auxiliary_asset_ids, ...detail_asset_ids, ...Object.values(sku_bindings)].every(isUsable))
    throw refuse('这里只能用商品照片，不能用风格参考或不用的照片');

  const skus = new Set(skusOf(product).map(({ id }) => id));
  for (const [sku, id] of Object.entries(sku_bindings)) {
    if (!skus.has(sku)) throw refuse('这张照片的SKU已经删除，请重新打开这个商品');
    // A photo without SKU ids may be bound to any SKU. One that lists only SKU a is refused for
    // SKU b.
    const photo = photos.get(id);
    if (photo?.sku_ids?.length && !photo.sku_ids.includes(sku))
      throw refuse(`照片“${photo.name}”是别的SKU的，请选这个SKU自己的照片`);
  }
}
