/*
 * Checks that the seller's confirmation belongs to the stored recognition and to the current
 * photos and SKUs, then carries it into the product. The rows are first resolved to SKU ids. From
 * there the values take two ways: into the SKUs of the form, with restrictions once something was
 * made from them, and into the candidates of the image intake as the user's own. The form is saved
 * last, and the receipt is kept under the new digest until then, so that an interrupted
 * confirmation can be repeated.
 */
import type { DraftForm, DraftSku } from '../../../../contract/listings/drafts.ts';
import { asList, asText, isGiven, isRecord } from '../../../../contract/payload.ts';
import {
  type ConfirmedIntake,
  INTAKE_VALUES,
  type IntakeCandidate,
  type IntakeValue,
  IS_CONFIRMABLE,
  type SourcedValue,
} from '../../../../contract/products/photo-recognition.ts';
import { same } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import type { ProductDraft } from '../../record.ts';
import { saveProduct } from '../../save/index.ts';
import { mapToJob } from '../../sop-product-intake/into-product.ts';
import { skuIdsByName } from '../../sop-product-intake/sku-names.ts';
import type { ActionStep } from '../../work.ts';
import { currentResult, sourceDigest } from './sent-to-model.ts';

/** What the seller says about one SKU. They have typed a value themselves, or agree to what was recognised. */
type ConfirmedValues = [IntakeValue, string | number, isTyped: boolean][];

/** Takes what the seller has confirmed of the last recognition into the product and its SKUs. */
export const confirmOneclickIntake: ActionStep<'oneclick_intake_confirm'> = async (work, services) => {
  const { job, draft, body } = work;
  const { preparation } = job;
  const { form } = draft;
  const source_digest = sourceDigest(job, draft);
  const stored = currentResult(preparation, source_digest);
  if (!stored || body.source_digest !== source_digest) throw refuse('照片或SKU有改动，请重新识别');
  if (body.request_id !== undefined && body.request_id !== stored.request_id)
    throw refuse('照片已经重新识别，请核对新的结果再确认');
  if (body.receipt !== undefined && !same(body.receipt, stored.receipt))
    throw refuse('图片识别回执不是服务端保存的本次回执');
  const params: ConfirmedIntake = isRecord(body.confirmed_params) ? body.confirmed_params : {};
  const confirmed = confirmedSkus(params.sku_candidates, form);

  // Orders for titles don't count here. Others do from the moment they are claimed.
  const isUsed = Object.values(preparation.requests).some(
    ({ module, state }) => module !== 'title' && (state === 'claimed' || state === 'completed'),
  );
  const skus = form.skus.map(sku => withSource(sku, confirmed.get(sku.id) ?? [], isUsed));
  const confirmed_digest = sourceDigest(job, { form: { ...form, skus } });
  // The confirmed values change the digest of the sources. With the new digest noted before the
  // save, the receipt is still found if the program ends after the SKUs have changed but before
  // the confirmation is finished.
  if (confirmed_digest !== source_digest) {
    preparation.options.oneclick_intake_receipt = { ...stored, confirmed_digest };
    await work.persist();
  }

  // Must come after the persist above, which still has to write the receipt.
  const { oneclick_intake_receipt, oneclick_intake_pending, ...options } = preparation.options;
  preparation.options = options;
  mapToJob(job, stored.receipt, form, params);
  const { image_intake } = preparation.options;
  if (image_intake) {
    image_intake.sku_candidates = image_intake.sku_candidates.map((candidate): IntakeCandidate => {
      // No SKU has an empty id in this map, so a candidate without an id stays as it is.
      const values = confirmed.get(candidate.id ?? '');
      return values
        ? { ...withConfirmed(candidate, values), confirmed: params.sku_confirmed === true }
        : candidate;
    });
  }
  const confirmedForm: DraftForm = { ...form, skus };
  return saveProduct({ ...work, body: { form: confirmedForm } }, services);
};

/** By the id of the SKU. */
function confirmedSkus(rows: unknown, form: ProductDraft['form']): Map<string, ConfirmedValues> {
  const ids = skuIdsByName(form);
  const confirmed = new Map<string, ConfirmedValues>();
  for (const row of asList(rows)) {
    if (!isRecord(row)) throw refuse('SKU确认项格式无效', 400);
    // A row names its SKU by exactly one of the three keys. Two are refused even if they agree, as
    // with `id` and `ref_key` both 's1'.
    const [name, another] = [row.id, row.ref_key, row.source_template_row].map(asText).filter(Boolean);
    if (!name || another) throw refuse('SKU没有确认，请重新打开这个商品，再试一次', 400);
    const id = ids.get(name);
    if (!id) throw refuse('SKU确认项身份不属于当前商品', 400);
    // Compared after resolving, so 's1' and 'row-1' count as duplicates when both lead to the same
    // SKU.
    if (confirmed.has(id)) throw refuse('SKU确认项身份重复', 400);
    confirmed.set(id, valuesOf(row));
  }
  return confirmed;
}

/** Values that the seller has left empty aren't among them. */
function valuesOf(row: Record<string, unknown>): ConfirmedValues {
  return INTAKE_VALUES.flatMap(key => {
    const sent = row[key];
    const value = isRecord(sent) ? sent.value : sent;
    if (!isGiven(value)) return [];
    if (!IS_CONFIRMABLE[key](value)) throw refuse('SKU的规格、数量或单位无效，请修改后再确认', 400);
    // A bare 2 counts as typed, and so does a value with the source 'manual'. A plain { value: 2 }
    // counts as agreed to.
    return [[key, value, !isRecord(sent) || sent.source === 'manual']];
  });
}

function withConfirmed(candidate: IntakeCandidate, values: ConfirmedValues): IntakeCandidate {
  const fields = values.map(([key, value]): [IntakeValue, SourcedValue] => [
    key,
    { value, source: 'user', pending: false },
  ]);
  // Provenance uses the short names: `source_quantity` is also kept there as `quantity`.
  const provenance = fields.map(([key, field]) => [key.replace('source_', ''), field]);
  return {
    ...candidate,
    ...Object.fromEntries(fields),
    provenance: { ...candidate.provenance, ...Object.fromEntries(provenance) },
  };
}

/**
 * `isUsed` says that texts or images were made for the SKUs as they are. With a unit that was only recognised, these would have
 * to be made and paid once more.
 */
function withSource(sku: DraftSku, values: ConfirmedValues, isUsed: boolean): DraftSku {
  // Say '瓶' was only recognised and images are already claimed. A SKU without a unit then stays
  // without one, while a SKU that has a unit takes the new value. Typed values go in either way.
  const taken = values.filter(
    ([key, , isTyped]) =>
      key.startsWith('source_') && (isTyped || !isUsed || isGiven(sku[key as keyof DraftSku])),
  );
  return { ...sku, ...Object.fromEntries(taken) };
}
