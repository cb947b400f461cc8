import { parse } from 'node:path';
import { asList, isFilled, isRecord } from '../../../contract/payload.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type { ConfirmedIntake } from '../../../contract/products/photo-recognition.ts';
import { isPhotoRole, ROLE_RANKS } from '../../../images/design/photos/photo-role-ranks.ts';
import { refuse } from '../../../platform/refusal.ts';

/** What a start request says about its photos. `reference_paths` has their places, in the same order. */
export interface AnchorInput {
  reference_images?: unknown;
  anchor_input?: unknown;
  images?: unknown;
  reference_paths?: string[];
  confirmed_params?: ConfirmedIntake;
}

/** What a photo is said to show, and whether a person has said it. */
interface RoleClaim {
  role: unknown;
  manual: boolean;
}

interface AnchorEntry extends Record<string, unknown> {
  id: string;
  role?: unknown;
  manual_override: boolean;
  sku_ids: unknown[];
}

/** One entry for each photo, as `classify` takes them. The same photo may have been handed in more than once. */
export function normalizeAnchorInput(photos: Attachment[], input: AnchorInput): Record<string, unknown>[] {
  const entries = new Map<string, AnchorEntry>();
  for (const [index, claim] of claimsOf(input).entries()) {
    const entry = entryOf(claim, photoOf(claim, photos, input.reference_paths?.[index]), input);
    const earlier = entries.get(entry.id);
    entries.set(entry.id, earlier ? merged(earlier, entry) : entry);
  }
  return [...entries.values()];
}

/** What a person has said holds. Otherwise, the role that tells more about the product does. */
function mergeAnchorRole(earlier: RoleClaim | undefined, claim: RoleClaim): RoleClaim {
  if (!earlier) return claim;
  if (earlier.manual && claim.manual && earlier.role !== claim.role)
    throw refuse('同一物理图片存在冲突的人工用途，请保留一个用途');
  if (earlier.manual !== claim.manual) return earlier.manual ? earlier : claim;
  return anchorRoleRank(claim) > anchorRoleRank(earlier) ? claim : earlier;
}

function claimsOf({ reference_images, anchor_input, images }: AnchorInput): Record<string, unknown>[] {
  const lists = [reference_images, isRecord(anchor_input) ? anchor_input.images : undefined, images];
  return asList(lists.find(Array.isArray)).map(claim => (isRecord(claim) ? claim : {}));
}

/** The product may have had the same photo before, from another place. New photos are named by their digest. */
function photoOf({ attachment_id, name }: Record<string, unknown>, photos: Attachment[], path = '') {
  const photo = photos.find(({ id, source_path, sha256 }) =>
    attachment_id
      ? id === attachment_id
      : path !== '' && (source_path === path || parse(path).name === sha256),
  );
  if (!photo) throw refuse(`图片“${isFilled(name) ? name : '未命名'}”没有上传成功，请重新添加后再开始`, 400);
  return photo;
}

/** What the seller has confirmed about a photo counts more than what the request says. */
function entryOf(
  claim: Record<string, unknown>,
  { id }: Attachment,
  { confirmed_params }: AnchorInput,
): AnchorEntry {
  const confirmed = asList(confirmed_params?.image_roles)
    .filter(isRecord)
    .find(({ ref_key }) => isFilled(ref_key) && ref_key === claim.ref_key);
  const { sku_ids } = confirmed?.sku_manual_override === true ? confirmed : claim;
  return {
    ...claim,
    ...confirmed,
    id,
    manual_override: [confirmed, claim].some(said => said?.manual_override === true),
    sku_ids: [...new Set(asList(sku_ids))],
  };
}

function merged(earlier: AnchorEntry, entry: AnchorEntry): AnchorEntry {
  const { role, manual } = mergeAnchorRole(roleClaim(earlier), roleClaim(entry));
  const isChosen = [earlier, entry].some(({ sku_manual_override }) => sku_manual_override === true);
  return {
    ...earlier,
    role,
    manual_override: manual,
    ...(isChosen && ({ sku_manual_override: true } satisfies Partial<AnchorEntry>)),
    sku_ids: [...new Set([...earlier.sku_ids, ...entry.sku_ids])],
  };
}

function roleClaim({ role, manual_override }: AnchorEntry): RoleClaim {
  return { role, manual: manual_override };
}

function anchorRoleRank({ role }: RoleClaim): number {
  return isPhotoRole(role) ? ROLE_RANKS[role] : 0;
}
