import type { Payload } from '../../../contract/commands/index.ts';
import { asList, asText } from '../../../contract/payload.ts';
import type { ConfirmedPhoto, ReceiptPhoto } from '../../../contract/products/photo-recognition.ts';
import { isPhotoRole, ROLE_RANKS } from '../../../images/design/photos/photo-role-ranks.ts';
import { refuse } from '../../../platform/refusal.ts';

/** What a file is used for. */
export type Claim = Required<Omit<ConfirmedPhoto, 'ref_key' | 'confirmed'>>;

/** What a photo of a receipt is used for: as the seller has chosen, else as the model has recognised it. */
export function claimOf(image: ReceiptPhoto, choices: Payload[], skuIds: Map<string, string>): Claim {
  const choice = choices.findLast(choice => isAbout(choice, image) && isPhotoRole(choice.role));
  const idsOf = (names: unknown) => asList(names).flatMap(name => skuIds.get(asText(name)) ?? []);
  const chosen = idsOf(choice?.sku_ids);
  const isChosen = choice?.sku_manual_override === true || chosen.length > 0;
  return {
    role: isPhotoRole(choice?.role) ? choice.role : image.role_candidate,
    manual_override: choice?.manual_override === true || image.manual_override,
    sku_manual_override: choice?.sku_manual_override === true || image.sku_manual_override,
    sku_ids: [...new Set(isChosen ? chosen : idsOf(image.sku_ref_keys))],
  };
}

/** What a file is used for that several photos of a receipt are. It belongs to the SKUs of them all. */
export function mergeImageRole(earlier: Claim | undefined, claim: Claim): Claim {
  if (!earlier) return claim;
  if (earlier.manual_override && claim.manual_override && earlier.role !== claim.role)
    throw refuse('同一物理图片存在冲突的人工用途，请保留一个用途');
  const stronger = weight(claim) > weight(earlier) ? claim : earlier;
  return { ...stronger, sku_ids: [...new Set([...earlier.sku_ids, ...claim.sku_ids])] };
}

/** What the seller has chosen counts more than any rank. */
function weight({ role, manual_override }: Claim): number {
  return ROLE_RANKS[role] + (manual_override ? 10 : 0);
}

export function isAbout(choice: Payload, { ref_key }: ReceiptPhoto): boolean {
  return asText(choice.ref_key) === ref_key;
}
