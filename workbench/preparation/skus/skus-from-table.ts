/*
 * Turns the rows of an attached source table into the SKUs of a product, and delivers them with
 * their prices. A preview is stored in the preparation with a token and two revisions; applying it
 * writes the rows into the draft and keeps them as the matrix, which later pricing starts from.
 * Both ways of delivery, with prices from the source or typed by the seller, end in deliverSkus,
 * which opens a request, makes the SKUs, claims the request and accepts the receipt. The steps
 * share the job's preparation and change it in place, so they have to persist it or report the
 * change.
 */
import { randomUUID } from 'node:crypto';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { price } from '../../../contract/money.ts';
import type { ProductView } from '../../../contract/products/listing-jobs.ts';
import type { MatrixPreview, ProductFact, Workflow } from '../../../contract/products/preparation.ts';
import type { SingleSpuMatrix, SkuMapping, SkuMatrix } from '../../../contract/skus/skus-from-tables.ts';
import type { SkuValues } from '../../../contract/skus/texts.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { skuFactField } from '../../../skus/tables/sku-facts.ts';
import type { SkuOfSource } from '../../../skus/tables/sku-rows.ts';
import { matrix as singleSpuMatrix } from '../../../skus/tables/sop-snapshot/index.ts';
import { matrix, project } from '../../../skus/tables/sop-source-skus/index.ts';
import { isConfirmed } from '../../plan/confirmed-draft.ts';
import { offeredSkus } from '../../plan/plan-hashes.ts';
import { changed, saveForm } from '../changes.ts';
import { markConfirmed, requireProducible } from '../confirm-product.ts';
import { claim, openRequest } from '../orders/open-and-claim.ts';
import { answerTo, type Receipt } from '../orders/results/answered-order.ts';
import { acceptReceipt } from '../orders/results/index.ts';
import { viewProduct } from '../product-view.ts';
import { currentMatrix, SOURCE_CHANGED } from '../readiness.ts';
import type { Preparation } from '../record.ts';
import { type ActionStep, nextStep, type Services, type Work } from '../work.ts';
import { priceFaults } from './missing-table-prices.ts';
import {
  dropWords,
  followSkus,
  isRemoved,
  keepReplacedSkus,
  knownSkus,
  noteRemovedSkus,
  removedSkus,
} from './removed-skus.ts';
import { withPricedSkus } from './store-prices.ts';
import { findTable, isOutdated, readTable } from './table-file.ts';
import { matrixProjection } from './table-prices.ts';

/**
 * The two kinds are told apart by the key version, which only the matrix of several SPUs has. Code
 * that handles both checks for it.
 */
type AnyMatrix = SkuMatrix | SingleSpuMatrix;
/**
 * The rows as they were saved when the matrix was applied. They count as reviewed texts when the
 * SKUs are priced again.
 */
type AppliedSingleSpu = SingleSpuMatrix & { applied_rows?: DraftSku[] };

/** Shows which SKUs a source table would give the product. */
export const previewMatrix: ActionStep<'matrix'> = async (work, { root }) => {
  const { job, draft, body, persist } = work;
  const { preparation } = job;
  // The revision is taken before anything is stored. Storing a preview mustn't raise it, or
  // applyMatrix would refuse every preview as outdated.
  const { pricing, revision } = preparation;
  const { spu_codes, spu_code, mapping } = body;
  const attachment = findTable(job, body.attachment_id);
  if (isOutdated(preparation.attachments, attachment.id))
    throw refuse('这份来源表已经更新过，请选择更新后的来源表');
  const snapshot = await readTable(root, job, attachment);
  // Has to come before the known SKUs, the adds check and excluded_count are read, so that SKUs
  // deleted since the last time count as removed.
  await noteRemovedSkus(work);
  const current = { form: { skus: knownSkus(preparation, draft) } };
  const adds = (sku: SkuOfSource) => !isRemoved(preparation, sku);
  const product = { snapshot, job, current, pricing, attachment, adds };
  // The type of spu_codes decides: a list, even with one code, gives the matrix of several SPUs,
  // and anything else that of a single one.
  const built: AnyMatrix = Array.isArray(spu_codes)
    ? matrix({ ...product, spu_codes, mapping: mapping as SkuMapping })
    : singleSpuMatrix({ ...product, spu_code: String(spu_code), mapping, price });

  const preview: MatrixPreview = {
    ...built,
    token: randomUUID(),
    preparation_revision: revision,
    builder_revision: draft.revision,
    excluded_count: preparation.excluded_sku_ids?.length ?? 0,
  };
  // There is room for one preview, so a new one makes the token of the last one worthless.
  preparation.matrix_preview = preview;
  await persist();
  return preview;
};

/** Puts the SKUs of the last preview into the draft. They take the place of all that it has. */
export const applyMatrix: ActionStep<'apply_matrix'> = async (work, services) => {
  const { job, draft, body } = work;
  const { preparation } = job;
  // Token and revisions must all match: the token shows that this is the preview that was
  // reviewed, the revisions that neither preparation nor draft has changed since. The preview is
  // deleted once applied, so a token works once.
  const { matrix_preview: preview, revision } = preparation;
  if (
    !preview ||
    preview.token !== body.token ||
    preview.preparation_revision !== revision ||
    preview.builder_revision !== draft.revision
  )
    throw refuse('SKU候选已变化，请重新生成并审核');
  if ('version' in preview && preview.conflicts.length > 0) throw refuse(preview.conflicts.join('；'));

  const skus =
    preparation.pricing.mode === 'direct'
      ? withTypedPrices(preview.rows, knownSkus(preparation, draft))
      : preview.rows;
  // Compares the list that the draft still has with the new one, using the facts of the earlier
  // matrix. That is why it comes before the save and before those facts are replaced below.
  const replaced = removedSkus({ before: draft.form.skus, after: skus, facts: preparation.facts });
  await keepReplacedSkus(work, replaced);
  const saved = await saveForm(services, work, withPricedSkus(work, draft.form, skus));
  followSkus(preparation, saved.form.skus);
  const { token, ...applied } = preview;
  // Takes the rows from the saved form rather than from the preview, so that the matrix matches
  // what the draft really has.
  preparation.matrix = { ...applied, applied_rows: saved.form.skus };
  if ('version' in applied) {
    const { source_attachment_id: snapshot, spu_codes, spu_code, mapping } = applied;
    // The type requires each of these fields, so a choice left from an earlier table can't stay
    // behind in the workflow when one is forgotten here.
    const source: Required<Omit<Workflow, 'step'>> = { snapshot, spu_codes, spu: spu_code ?? '', mapping };
    preparation.workflow = { ...preparation.workflow, ...source };
  }
  dropWords(preparation);
  // What was written for the earlier SKUs doesn't belong to the new ones.
  for (const key of ['matrix_preview', 'sku_copy', 'sku_copy_sent', 'sku_copy_preview'] as const)
    delete preparation[key];
  delete preparation.copy_skills?.sku_copy;
  // A table without a name leaves the present one. The source becomes its name with the codes,
  // such as "… · BXH-F、BXH-Y".
  preparation.name = applied.name || preparation.name;
  preparation.source = `${applied.source} · ${spuCodes(applied).join('、')}`;
  // Only facts marked as matrix are replaced. Those that the seller has entered stay.
  preparation.facts = [...preparation.facts.filter(fact => !fact.matrix), ...skuFacts(applied)];
  await changed(work, saved);
  return viewProduct(services, job, saved);
};

/** Prices the SKUs again from their source table, and delivers them. */
export const produceSkus: ActionStep<'sku_produce'> = async (work, services) => {
  const { matrix } = work.job.preparation;
  if (!matrix) throw refuse('先导入关联快照并审核SKU矩阵');
  // Checked before a request is opened, so an outdated source leaves no open order behind.
  if (!isCurrent(work.job.preparation, matrix)) throw refuse(SOURCE_CHANGED);
  return deliverSkus(work, services, 'confirmed-pricing-engine', async () => {
    const { pricing } = work.job.preparation;
    const { rows, source_hash } =
      'version' in matrix
        ? await pricedRows(work, services, matrix)
        : await singleSpuRows(work, services, matrix);
    // Rows and draft are matched by id, not by position, since the seller may have reordered or
    // deleted SKUs.
    const priced = new Map(rows.map(row => [row.id, row]));
    return {
      skus: work.draft.form.skus.map(({ id, code, value1, value2, price, stock }): DraftSku => {
        const row = priced.get(id);
        // One SKU without a priced row stops the whole delivery; leaving it out would silently
        // deliver fewer SKUs than the draft has.
        if (!row) throw refuse('SKU矩阵已人工变化，需重新核对来源映射');
        // Code and texts come from the draft, where they may have been rewritten since, and the
        // rest from the priced row. In direct mode price and stock are the draft's as well, so a
        // typed 14 wins over 15.9 in the table.
        const delivered: DraftSku = { ...row, code, value1, value2 };
        return pricing.mode === 'direct' ? { ...delivered, price, stock } : delivered;
      }),
      evidence: `来源快照 ${source_hash}；计价规则 ${pricing.source}`,
    };
  });
};

/** Whether SKUs can still be priced with the source that they were made from. */
function isCurrent(preparation: Preparation, matrix: AnyMatrix): boolean {
  if ('version' in matrix) return currentMatrix(preparation) !== undefined;
  // A matrix of a single SPU doesn't write the workflow, so it is checked by its own attachment:
  // it is current until a later version of that table exists.
  return !isOutdated(preparation.attachments, matrix.source_attachment_id);
}

/** Delivers the SKUs with the prices that the seller has checked one by one. */
export const confirmSkus: ActionStep<'sku_confirm'> = async (work, services) => {
  const { job, draft } = work;
  const { pricing } = job.preparation;
  if (pricing.mode !== 'direct')
    throw refuse(
      '直接确认仅适用于人工已核对的直接售价规则；来源计价或成本计价请改用"按已确认来源与规则制作SKU"',
    );
  // The seller's request here also confirms the product, but only if it has all that production
  // needs. The confirmation is stored before the delivery begins.
  if (!isConfirmed(job.preparation, draft)) {
    requireProducible(job, draft);
    markConfirmed(services, job, draft);
    await work.persist();
  }
  // No source is read. The SKUs go out as the draft offers them.
  return deliverSkus(work, services, 'direct-entry-confirm', async () => ({
    skus: offeredSkus(draft.form),
    evidence: `逐项确认的直接售价 ${pricing.source}`,
  }));
};

/** Prices that the seller has typed stay where the source has none. */
function withTypedPrices(rows: DraftSku[], before: DraftSku[]): DraftSku[] {
  const typed = new Map(before.map(({ id, price }) => [id, price]));
  // Only a missing price is filled in; a price of 0 from the source stays. A SKU that has neither
  // gets null, which pricing later reports as a gap.
  return rows.map((row): DraftSku => ({ ...row, price: row.price ?? typed.get(row.id) ?? null }));
}

function spuCodes(matrix: AnyMatrix): string[] {
  return 'version' in matrix ? matrix.spu_codes : [matrix.spu_code];
}

/** The facts that SKU texts can rely on. A fact that says the same as before is still the same fact. */
function skuFacts({ rows, source, source_hash }: AnyMatrix): ProductFact[] {
  return rows.map(({ source_sku_code, value1, value2 }): ProductFact => {
    // The id is made of field and value alone. The hash of the table stands only in the source, so
    // a table with new costs but the same texts gives facts with the same ids, and texts that rely
    // on them stay valid.
    const field = skuFactField(source_sku_code);
    const value = `${value1} / ${value2}`;
    return {
      id: writtenDigest([field, value]).slice(0, 32),
      field,
      value,
      source: `${source} #${source_hash}`,
      status: 'confirmed',
      matrix: true,
    };
  });
}

/** Orders the SKUs, makes them and hands them over. What is delivered already isn't made again. */
async function deliverSkus(
  work: Work,
  services: Services,
  producer: string,
  make: () => Promise<{ skus: Partial<DraftSku>[]; evidence: string }>,
): Promise<ProductView> {
  const { job, draft, body } = work;
  // The module is set after the body, so the caller can't order something else through it.
  const request = await nextStep(work, services, openRequest, { ...body, module: 'skus' });
  if (request.state === 'completed') return viewProduct(services, job, draft);
  // Made before the claim: when a price is missing and this refuses, the request hasn't been
  // claimed yet.
  const result = await make();
  const order = answerTo(await claim(work, request, producer));
  // The id follows from that of the request, so the same request can't end up with two different
  // receipts.
  const receipt: Receipt = { ...result, ...order, receipt_id: `skus-${request.id}` };
  return nextStep(work, services, acceptReceipt, receipt);
}

/** The SKUs of the draft with their present prices. */
async function pricedRows(work: Work, services: Services, matrix: SkuMatrix) {
  // The projection is built anew with the present pricing rule, so conflicts can turn up that the
  // applied preview didn't have.
  const projection = await matrixProjection(work, services, matrix, addsNone);
  if (projection.conflicts.length > 0) throw refuse(projection.conflicts.join('；'));
  const rows = project(projection, work.draft.form);
  // A single SKU without a full price refuses all of them, and the message names every fault at
  // once.
  const faults = priceFaults(rows);
  if (faults.length > 0) throw refuse(`来源成本、快递费或单位仍有缺项：${faults.join('；')}`);
  return { rows, source_hash: projection.source_hash };
}

/** The same for a matrix of a single SPU. A SKU is left out when nobody has reviewed the texts that it has now. */
async function singleSpuRows({ job, draft }: Work, { root }: Services, matrix: AppliedSingleSpu) {
  const { pricing, sku_copy } = job.preparation;
  const { spu_code, mapping, source_attachment_id, applied_rows = [] } = matrix;
  const attachment = findTable(job, source_attachment_id);
  const snapshot = await readTable(root, job, attachment);
  const product = { snapshot, job, current: draft, pricing, attachment, adds: addsNone };
  const { rows, source_hash } = singleSpuMatrix({ ...product, spu_code, mapping, price });

  // Texts count as reviewed when they were applied from a preview, stand in the table now or come
  // from applied SKU texts. A colour changed by hand to 米白 is in none of them, so its row is
  // dropped here and produceSkus refuses.
  const reviewed = new Set([...applied_rows, ...rows, ...(sku_copy?.applied ?? [])].map(textsOf));
  const texts = new Map(draft.form.skus.map(sku => [sku.id, textsOf(sku)]));
  return { rows: rows.filter(({ id }) => reviewed.has(texts.get(id) ?? '')), source_hash };
}

/** Pricing the SKUs of a draft brings no others into it. Their faults don't matter. */
function addsNone(): boolean {
  return false;
}

function textsOf({ id, value1, value2 }: SkuValues): string {
  // An array as JSON keeps the borders between the values. Simply joined, "1" with "23" and "12"
  // with "3" would look the same.
  return JSON.stringify([id, value1, value2]);
}
