import { STYLE_ROLES } from '../../../contract/image-plans.ts';
import type { StyleReferences } from '../../../contract/image-suite.ts';
import { type SourceImage, STYLE_DOMAINS, type StyleDomain } from '../../../contract/source-images.ts';
import { type ChosenRoles, roleOf } from './photo-roles.ts';

export function noStyles(): StyleReferences {
  const none = () => ({ asset_ids: [], primary_asset_id: null });
  return { hero: none(), detail: none(), sku: none() };
}

/**
 * Leaves each kind of image only the photos that show a style for it. `chosenDomains` are those that the seller has
 * chosen for photos of another kind. The only photo left is the one whose style counts most.
 */
export function syncStyleDomains(
  references: StyleReferences,
  sources: readonly SourceImage[],
  chosenDomains: Partial<Record<string, StyleDomain>> = {},
  assetRoles: ChosenRoles = {},
): StyleReferences {
  const photos = new Map(sources.map(source => [source.asset_id, source]));
  const fits = (id: string, domain: StyleDomain) => {
    const photo = photos.get(id);
    if (!photo || roleOf(photo, assetRoles) !== 'style_reference') return false;
    const only = STYLE_DOMAINS.find(known => STYLE_ROLES[known] === assetRoles[id]);
    if (only) return only === domain;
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
