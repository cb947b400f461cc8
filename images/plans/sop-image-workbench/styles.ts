import type { AssetRole } from '../../../contract/image-plans.ts';
import type { StyleReferences } from '../../../contract/image-suite.ts';
import {
  type SourceImage,
  type SourceImageRole,
  STYLE_DOMAINS,
  type StyleDomain,
} from '../../../contract/source-images.ts';

type ReferenceRole = Extract<AssetRole, `${string}_reference`>;

/** The kind of image that a photo with one of these roles shows a style for. */
const DOMAIN_OF_ROLE: Record<Exclude<ReferenceRole, 'style_reference'>, StyleDomain> = {
  main_reference: 'hero',
  detail_reference: 'detail',
  sku_reference: 'sku',
};

export function noStyles(): StyleReferences {
  const none = () => ({ asset_ids: [], primary_asset_id: null });
  return { hero: none(), detail: none(), sku: none() };
}

/** What a photo is used for in a plan: what the seller has chosen there, else what the photo is by itself. */
export function roleOf(
  { asset_id, role }: SourceImage,
  chosen: Partial<Record<string, AssetRole | null>> = {},
): SourceImageRole {
  const own = chosen[asset_id] ?? role;
  return isReference(own) ? 'style_reference' : own;
}

/** Whether images of the product may be made from a photo. */
export function showsProduct(photo: SourceImage, chosen?: Parameters<typeof roleOf>[1]): boolean {
  return !['style_reference', 'unused'].includes(roleOf(photo, chosen));
}

/**
 * Leaves each kind of image only the photos that show a style for it. `chosenDomains` are those that the seller has
 * chosen for photos of another kind. The only photo left is the one whose style counts most.
 */
export function syncStyleDomains(
  references: StyleReferences,
  sources: readonly SourceImage[],
  chosenDomains: Partial<Record<string, StyleDomain>> = {},
  assetRoles: Partial<Record<string, AssetRole | null>> = {},
): StyleReferences {
  const photos = new Map(sources.map(source => [source.asset_id, source]));
  const fits = (id: string, domain: StyleDomain) => {
    const photo = photos.get(id);
    if (!photo || roleOf(photo, assetRoles) !== 'style_reference') return false;
    const role = assetRoles[id];
    if (role && Object.hasOwn(DOMAIN_OF_ROLE, role))
      return DOMAIN_OF_ROLE[role as keyof typeof DOMAIN_OF_ROLE] === domain;
    return [undefined, domain].includes(photo.style_domain) || chosenDomains[id] === domain;
  };
  const synced = noStyles();
  for (const domain of STYLE_DOMAINS) {
    const { asset_ids, primary_asset_id } = references[domain];
    const left = [...new Set(asset_ids)].filter(id => fits(id, domain));
    const primary = left.find(id => id === primary_asset_id) ?? (left.length === 1 ? left[0] : undefined);
    synced[domain] = { asset_ids: left, primary_asset_id: primary ?? null };
  }
  return synced;
}

function isReference(role: AssetRole | SourceImageRole): role is ReferenceRole {
  return role === 'style_reference' || Object.hasOwn(DOMAIN_OF_ROLE, role);
}
