import type { IntakeReceipt } from '../../../../contract/products/photo-recognition.ts';
import { PHOTO_TYPES, type PhotoRole } from '../../../../contract/products/photo-roles.ts';
import { type ProductTemplate, photosNamed } from '../../../../contract/products/template.ts';
import { templateRowKey } from '../new-product-skus.ts';
import { type IntakePhoto, skusOf, withRecognized } from './photo-role-and-skus.ts';

/** What the template says about a photo. */
export interface TemplatePhoto {
  file_name: string;
  /** Undefined when the photo is only named in the row of its SKU. */
  role?: PhotoRole;
  /** The SKU that it shows. */
  sku?: string;
}

/** The most important uses come first: of several, a photo gets the first one. */
export function templatePhotos({
  skus,
  materials,
}: Pick<ProductTemplate, 'skus' | 'materials'>): TemplatePhoto[] {
  const types = Object.keys(PHOTO_TYPES);
  const listed = materials
    .toSorted((a, b) => types.indexOf(a.类型) - types.indexOf(b.类型))
    .map(({ file_name, 类型: type, sku_row }) => {
      const role = PHOTO_TYPES[type]?.role;
      const showsSku = sku_row !== null && role?.startsWith('product_');
      return { file_name, role, sku: showsSku ? templateRowKey(sku_row) : undefined };
    });
  const ofSkus = skus.map(({ image_name, row }) => ({ file_name: image_name, sku: templateRowKey(row) }));
  return [...listed, ...ofSkus].filter(({ file_name }) => file_name);
}

/**
 * The photos as the template describes them. The seller's choice in the dialog counts more, and what a model has
 * recognised counts less. A name that fits several photos says nothing about any of them.
 */
export function withTemplate(
  photos: readonly IntakePhoto[],
  described: readonly TemplatePhoto[],
  receipt: IntakeReceipt | null,
): IntakePhoto[] {
  const isChosen = ({ manual_override, template }: IntakePhoto) => manual_override && !template.hasRole;
  const hasMain = photos.some(photo => photo.role === 'product_primary' && isChosen(photo));
  const roles = new Map<IntakePhoto, PhotoRole>();
  const skus = new Map<IntakePhoto, string[]>();
  for (const { file_name, role, sku } of described) {
    const [photo, another] = named(file_name, photos);
    if (!photo || another) continue;
    if (sku) skus.set(photo, [...new Set([...(skus.get(photo) ?? []), sku])]);
    if (!role || isChosen(photo) || roles.has(photo)) continue;
    // There is one main photo. The others still show the product's front.
    const isTaken = role === 'product_primary' && (hasMain || roles.size > 0);
    roles.set(photo, isTaken ? 'product_front' : role);
  }
  const givesMain = [...roles.values()].includes('product_primary');
  const next = photos.map((photo): IntakePhoto => {
    const role = roles.get(photo);
    const template = { hasRole: role !== undefined, sku_ids: skus.get(photo) ?? [] };
    if (role) return { ...photo, template, role, manual_override: true };
    if (photo.template.hasRole) return { ...photo, template, role: 'unused', manual_override: false };
    const isReplaced = givesMain && photo.role === 'product_primary';
    return { ...photo, template, role: isReplaced ? 'product_front' : photo.role };
  });
  return receipt ? withRecognized(next, receipt) : next;
}

/** What the seller has to settle, because the names in the template don't tell the photos. */
export function unclearNames(photos: readonly IntakePhoto[], described: readonly TemplatePhoto[]): string[] {
  const several = new Map<string, string>();
  const missing = new Set<string>();
  for (const { file_name, role, sku } of described) {
    const found = named(file_name, photos);
    const hasSku = !sku || photos.some(photo => skusOf(photo).includes(sku));
    const hasRole = !role || found.some(({ manual_override }) => manual_override);
    if (role === 'unused' || (hasSku && hasRole)) continue;
    const places = found.map(photo => photos.indexOf(photo) + 1).join('、');
    if (!places) missing.add(file_name);
    else
      several.set(
        file_name,
        `第 ${places} 张照片都可能是“${file_name}”，请选${hasSku ? '用途' : '对应的SKU'}`,
      );
  }
  const absent = missing.size > 0 ? [`还没有添加表格里的照片：${[...missing].join('、')}`] : [];
  return [...several.values(), ...absent];
}

function named(file_name: string, photos: readonly IntakePhoto[]): IntakePhoto[] {
  return photosNamed(file_name, photos, ({ name, otherNames }) => [name, ...otherNames]);
}
