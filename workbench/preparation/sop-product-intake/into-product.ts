import type { Attachment } from '../../../contract/attachments.ts';
import type { Payload } from '../../../contract/commands/index.ts';
import type { DraftForm, DraftSku } from '../../../contract/drafts.ts';
import { asList, asText, isRecord } from '../../../contract/payload.ts';
import type {
  ConfirmedIntake,
  ConfirmedPhoto,
  Finding,
  ImageIntake,
  IntakeCandidate,
  IntakeImage,
  IntakeReceipt,
  ReceiptPhoto,
} from '../../../contract/photo-recognition.ts';
import type { PreparationRecord } from '../../../contract/preparation.ts';
import { refuse } from '../../../platform/refusal.ts';
import { isPhotoRole, ROLE_RANKS } from '../../sources/photo-role-ranks.ts';
import { isRefKey } from './request.ts';

/** What a file is used for. */
type Claim = Required<Omit<ConfirmedPhoto, 'ref_key' | 'confirmed'>>;

/**
 * Writes a receipt into the working copy of a job, with what the seller has confirmed. Without a receipt, the seller
 * confirms what the job has already. A refusal leaves the job as it was.
 */
export function mapToJob(
  { preparation }: { preparation: PreparationRecord },
  receipt: IntakeReceipt | null,
  form: Pick<DraftForm, 'skus'>,
  confirmed: ConfirmedIntake = {},
): void {
  const choices = [...asList(confirmed.images), ...asList(confirmed.image_roles)].filter(isRecord);
  const intake = receipt
    ? takeOver(receipt, preparation.attachments ?? [], form, choices)
    : preparation.options?.image_intake;
  if (!intake) return;

  const { appearance, relations } = findingsOf(confirmed.product_metadata);
  const image_intake: ImageIntake = {
    ...intake,
    images: intake.images.map((image): IntakeImage => {
      const choice = choices.findLast(choice => isAbout(choice, image));
      return { ...image, confirmed: choice?.confirmed === true };
    }),
    appearance_relations: receipt
      ? confirmedFindings(confirmed.appearance_relations)
      : intake.appearance_relations,
    appearance: appearance ?? intake.appearance,
    relations: relations ?? intake.relations,
    purposes_confirmed: choices.length > 0 && choices.every(choice => choice.confirmed === true),
    metadata_confirmed: appearance?.confirmed === true && relations?.confirmed === true,
  };
  preparation.options = { ...preparation.options, image_intake };
}

/** Gives the attachments their roles and SKUs. Several photos of the receipt can be the same file. */
function takeOver(
  receipt: IntakeReceipt,
  attachments: Attachment[],
  form: Pick<DraftForm, 'skus'>,
  choices: Payload[],
): ImageIntake {
  const skuIds = skuIdsByName(form);
  const claims = new Map<string, Claim>();
  const images = receipt.images.map((image): IntakeImage => {
    const attachment = attachments.find(({ sha256 }) => sha256 === image.sha256);
    if (!attachment) return { ...image, confirmed: false };
    const claim = claimOf(image, choices, skuIds);
    claims.set(image.sha256, mergeImageRole(claims.get(image.sha256), claim));
    return {
      ...image,
      ...claim,
      asset_id: attachment.id,
      asset_ref_key: image.ref_key,
      confirmed: false,
    };
  });
  for (const attachment of attachments) {
    const claim = claims.get(attachment.sha256);
    if (!claim) continue;
    const { role, sku_ids, sku_manual_override } = claim;
    // Where neither the seller nor the model names a SKU, the template may have done so.
    const isKept = sku_ids.length === 0 && !sku_manual_override;
    attachment.role = role;
    attachment.sku_ids = isKept ? (attachment.sku_ids ?? []) : sku_ids;
  }

  const { schema_version, request_digest, image_metadata_candidates, appearance, relations, warnings } =
    receipt;
  return {
    schema_version,
    request_digest,
    images,
    sku_candidates: receipt.sku_candidates.map((candidate, index): IntakeCandidate => {
      const row = asText(candidate.source_template_row);
      const id = skuIds.get(candidate.ref_key) ?? (row ? skuIds.get(row) : idByOrder(form, index));
      return { ...candidate, id: id ?? null };
    }),
    image_metadata_candidates,
    appearance,
    relations,
    appearance_relations: {},
    status: 'pending',
    warnings,
    purposes_confirmed: false,
    metadata_confirmed: false,
  };
}

/**
 * The id of each SKU by every name that a receipt or the page can have for it. "row-3" is the third row of a template.
 * Only when no SKU is from there, it is the third SKU, if that one has no row.
 */
export function skuIdsByName({ skus = [] }: Pick<DraftForm, 'skus'>): Map<string, string> {
  const positions = skus.flatMap(({ id, source_template_row }, index) =>
    asText(source_template_row) ? [] : [[`row-${index + 1}`, id] as const],
  );
  const names = skus.flatMap((sku, index) => {
    const row = asText(sku.source_template_row);
    const all = [row && `row-${row}`, row, skuRefKey(sku, index), sku.id];
    return all.map(name => [name, sku.id] as const);
  });
  // Of equal names, the last one counts.
  return new Map([...positions, ...names].filter(([name]) => name !== ''));
}

/** How the model names a SKU of a product. Ids from elsewhere can have other characters. */
export function skuRefKey({ id }: Pick<DraftSku, 'id'>, index: number): string {
  return isRefKey(id) ? id : `position-${index + 1}`;
}

/** SKUs that were typed have new ids in the form, but the same order. */
function idByOrder({ skus = [] }: Pick<DraftForm, 'skus'>, index: number): string | undefined {
  const sku = skus[index];
  return sku?.source_template_row ? undefined : sku?.id;
}

function claimOf(image: ReceiptPhoto, choices: Payload[], skuIds: Map<string, string>): Claim {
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

function mergeImageRole(earlier: Claim | undefined, claim: Claim): Claim {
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

function isAbout(choice: Payload, { ref_key }: ReceiptPhoto): boolean {
  return asText(choice.ref_key) === ref_key;
}

/** What the seller says about the appearance and the sizes. What isn't in the right form is left out. */
function findingsOf(said: unknown) {
  const { appearance, relations } = isRecord(said) ? said : {};
  return { appearance: findingOf(appearance, isText), relations: findingOf(relations, isTextList) };
}

function findingOf<T>(said: unknown, isValue: (value: unknown) => value is T): Finding<T> | undefined {
  if (!isRecord(said) || !isValue(said.value)) return undefined;
  const { value } = said;
  return said.confirmed === true
    ? { status: 'confirmed', value, confirmed: true, confirmed_by: 'user' }
    : { status: 'pending', value, confirmed: false, confirmed_by: null };
}

/** What the seller has confirmed about single photos. */
function confirmedFindings(said: unknown): ImageIntake['appearance_relations'] {
  const photos = Object.entries(isRecord(said) ? said : {}).map(([ref_key, photo]) => {
    const findings = Object.entries(findingsOf(photo)).filter(([, finding]) => finding?.confirmed);
    return [ref_key, Object.fromEntries(findings)] as const;
  });
  return Object.fromEntries(photos.filter(([, findings]) => Object.keys(findings).length > 0));
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isText);
}
