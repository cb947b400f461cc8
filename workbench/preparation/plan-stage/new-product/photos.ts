/*
 * Merges what the seller says about photos with the template's rows, then writes the outcome back
 * to the stored attachments. It changes the job in place, including the kind of template rows, and
 * leaves storing to the caller. Certificates are settled first and kept out of the list that goes
 * to classify.
 */
import type { Payload } from '../../../../contract/commands/index.ts';
import { asList, asText, isFilled } from '../../../../contract/payload.ts';
import { PHOTO_TYPES } from '../../../../contract/products/photo-roles.ts';
import { anchorRoles, classify } from '../../../../images/design/photos/sop-source-images.ts';
import { normalizeAnchorInput } from '../../../plan/sop-product-plan/index.ts';
import type { ProductDraft, ProductJob } from '../../record.ts';
import { skuIdsByName } from '../../sop-product-intake/sku-names.ts';

/**
 * Takes over what the seller says about the photos. Where the seller has chosen no role and no SKU, the template's rows
 * do.
 */
export function describePhotos({ preparation }: ProductJob, { form }: ProductDraft, body: Payload): void {
  const { attachments, material_template } = preparation;
  const bindings = material_template?.reference_bindings ?? [];
  const ids = skuIdsByName(form);
  const entries = normalizeAnchorInput(
    attachments.filter(({ dimensions }) => dimensions),
    body,
  ).map((entry): Payload => {
    // A name that no SKU answers to is dropped, so a list of nothing but unknown names doesn't
    // count as a choice.
    const named = asList(entry.sku_ids).flatMap(name => ids.get(asText(name)) ?? []);
    // The override flag makes an empty list a choice too: the rows then can't add any SKU.
    const isChosen = named.length > 0 || entry.sku_manual_override === true;
    const rows = bindings.filter(({ attachment_id }) => attachment_id === entry.id);
    // Where rows disagree about the kind, the order of PHOTO_TYPES decides, not the order of the
    // rows.
    const typed = Object.keys(PHOTO_TYPES).find(type => rows.some(({ kind }) => kind === type));
    const { role: usual = entry.role, style_domain } = PHOTO_TYPES[typed ?? ''] ?? {};
    const role = entry.manual_override ? entry.role : usual;
    // A row that calls a photo a certificate keeps it from being used, whatever the seller has chosen since.
    for (const row of rows) if ((PHOTO_TYPES[row.kind ?? '']?.role ?? role) !== role) delete row.kind;
    const showsProduct = (anchorRoles as ReadonlySet<unknown>).has(role);
    const ofRows = rows.flatMap(({ sku_id }) => sku_id || []);
    // With rows for SKUs a, a and b and no choice, this gives a and b. For a role outside
    // anchorRoles, only SKUs that the seller named remain.
    const sku_ids = [...new Set(isChosen || !showsProduct ? named : ofRows)];
    return { ...entry, role, sku_ids, ...(role === usual && style_domain && { style_domain }) };
  });

  // They were stored under their digests.
  for (const { id, name } of entries) {
    const photo = attachments.find(attachment => attachment.id === id);
    if (photo && isFilled(name)) photo.name = name;
  }
  const certificates = new Set(entries.filter(({ role }) => role === 'qualification').map(({ id }) => id));
  for (const attachment of attachments.filter(({ id }) => certificates.has(id))) {
    attachment.role = 'qualification';
    attachment.sku_ids = [];
  }
  const images = entries.filter(({ id }) => !certificates.has(id));
  if (images.length > 0)
    classify(
      attachments,
      { images },
      form.skus.map(({ id }) => id),
    );
}
