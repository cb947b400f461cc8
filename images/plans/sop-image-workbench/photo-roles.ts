import { type AssetRole, STYLE_ROLES } from '../../../contract/images/plan-draft.ts';
import {
  type SourceImage,
  type SourceImageRole,
  STYLE_DOMAINS,
} from '../../../contract/images/source-images.ts';

/** The roles that the seller has chosen for photos in a plan, by asset. */
export type ChosenRoles = Partial<Record<string, AssetRole | null>>;

/** What a photo is used for in a plan: what the seller has chosen there, else what the photo is by itself. */
export function roleOf({ asset_id, role }: SourceImage, chosen: ChosenRoles = {}): SourceImageRole {
  const own = chosen[asset_id] ?? role;
  return isForOneDomain(own) ? 'style_reference' : own;
}

/** Whether images of the product may be made from a photo. */
export function showsProduct(photo: SourceImage, chosen?: ChosenRoles): boolean {
  return !['style_reference', 'unused'].includes(roleOf(photo, chosen));
}

function isForOneDomain(role: AssetRole | SourceImageRole): role is Exclude<AssetRole, SourceImageRole> {
  return STYLE_DOMAINS.some(domain => STYLE_ROLES[domain] === role);
}
