/*
 * Joins three sources into one job: the receipt of the model, the choices of the seller and the
 * SKUs of the form. With a receipt, `takeOver` first turns each photo into a claim, merges the
 * claims of photos that are the same file and then writes them to the attachments. `mapToJob` then
 * adds what the seller has confirmed and stores the result as `image_intake`. Later calls without
 * a receipt start from that stored intake and leave the attachments alone.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { asList, asText, isRecord } from '../../../contract/payload.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type {
  ConfirmedIntake,
  Finding,
  ImageIntake,
  IntakeCandidate,
  IntakeImage,
  IntakeReceipt,
} from '../../../contract/products/photo-recognition.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { type Claim, claimOf, isAbout, mergeImageRole } from './photo-uses.ts';
import { idByOrder, skuIdsByName } from './sku-names.ts';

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
  // `image_roles` comes last on purpose: the last choice about a photo decides whether it is
  // confirmed.
  const choices = [...asList(confirmed.images), ...asList(confirmed.image_roles)].filter(isRecord);
  const intake = receipt
    ? takeOver(receipt, preparation.attachments ?? [], form, choices)
    : preparation.options?.image_intake;
  if (!intake) return;

  const { appearance, relations } = findingsOf(confirmed.product_metadata);
  // Confirmation is worked out anew on each call, so a photo without a choice is unconfirmed
  // again. `every` is true for an empty list, hence the check that there are choices at all.
  // Findings about single photos are taken only with a receipt; otherwise the stored ones stay.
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
  // Merging can throw when the seller's wishes conflict, so this pass only collects claims and
  // doesn't touch the attachments. The returned image carries its own claim, not the merged one.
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
  // Runs after all claims have been merged, so a refusal can't leave some attachments changed and
  // others not. Files that are in no photo of the receipt keep their role.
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
      // The name counts first, then the template row, and the position only if there is no row. A
      // row that the form doesn't have gives null instead of a guess by position.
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

/** What the seller says about the appearance and the sizes. What isn't in the right form is left out. */
function findingsOf(said: unknown) {
  const { appearance, relations } = isRecord(said) ? said : {};
  return { appearance: findingOf(appearance, isText), relations: findingOf(relations, isTextList) };
}

/**
 * Undefined means that nothing usable was said, and the caller keeps the earlier finding. A usable
 * value without `confirmed: true` is still returned, as pending, and so replaces it.
 */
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
    // Unlike the findings about the whole product, pending ones are dropped here, and a photo left
    // with none is removed below.
    const findings = Object.entries(findingsOf(photo)).filter(([, finding]) => finding?.confirmed);
    return [ref_key, Object.fromEntries(findings)] as const;
  });
  return Object.fromEntries(photos.filter(([, findings]) => Object.keys(findings).length > 0));
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isTextList(value: unknown): value is string[] {
  // An empty list passes, so the seller can confirm that there are no relations.
  return Array.isArray(value) && value.every(isText);
}
