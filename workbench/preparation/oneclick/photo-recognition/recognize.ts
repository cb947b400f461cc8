import type { Payload } from '../../../../contract/commands/index.ts';
import { asText } from '../../../../contract/payload.ts';
import type {
  IntakeReceipt,
  RecognizedIntake,
  StoredIntake,
} from '../../../../contract/products/photo-recognition.ts';
import { messageOf } from '../../../../platform/failure.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { materialsOf } from '../../files/photo-previews.ts';
import { viewProduct } from '../../product-view.ts';
import { type ProductJob, requireProduct } from '../../record.ts';
import type { CheckedRequest } from '../../sop-product-intake/request.ts';
import { type Services, takeTurn, type Work } from '../../work.ts';
import { currentResult, intakeInput, sourceDigest } from './sent-to-model.ts';

/** A recognition that was noted in the product and isn't carried out yet. */
interface Begun {
  source_digest: string;
  request: CheckedRequest;
}

const LONGEST_ID = 80;

/**
 * Recognises what a product's photos show, and what its SKUs are. The model takes minutes, so the product isn't kept
 * from others meanwhile. A result that still holds is given again. It says nothing about the product until it is
 * confirmed, so the product's revision stays the same.
 */
export async function recognizeOneclickIntake(
  services: Services,
  id: string,
  body: Payload,
): Promise<RecognizedIntake> {
  const begun = await takeTurn(services, id, body, begin, 'current');
  const reused = 'receipt' in begun;
  const { receipt, source_digest } = reused ? begun : await carryOut(services, id, begun);
  const job = services.jobs.get(id);
  requireProduct(job);
  const previews = await previewsOf(services, job);
  return { ...receipt, source_digest, reused, previews, job: await viewProduct(services, job) };
}

/** Notes the recognition before anything is paid for, or returns the result that the product has. */
async function begin(work: Work, services: Services): Promise<StoredIntake | Begun> {
  const { job, draft, body } = work;
  const { options } = job.preparation;
  const source_digest = sourceDigest(job, draft);
  const { oneclick_intake_pending: last } = options;
  const pending = last?.source_digest === source_digest ? last : undefined;
  const stored = currentResult(job.preparation, source_digest);
  const retry = body.retry === true;

  if (services.recognizing.has(source_digest)) throw refuse('照片正在识别，请等它完成');
  if (pending && !retry) throw refuse('上次识别结果未知，请刷新后人工确认或重新发起');
  const isUnsettled = stored?.receipt.billing.request_records.some(({ status }) => status === 'pending');
  if (isUnsettled && !retry) throw refuse('上次识别的费用未结清，请重新识别');
  if (stored && !isUnsettled && !(stored.failed && retry)) return stored;

  const sent_id = asText(body.request_id).slice(0, LONGEST_ID);
  const earlier = pending ?? stored;
  if (earlier && (!sent_id || sent_id === earlier.request_id))
    throw refuse('重新识别必须使用新的请求编号', 400);
  const request_id = sent_id || `oc-${job.id}`;
  const request = await intakeInput(services.root, job, draft, request_id);

  const now = new Date().toISOString();
  if (stored) {
    const { receipt, failed, retry_required, ...archived } = stored;
    options.oneclick_intake_receipt_history = [
      ...(options.oneclick_intake_receipt_history ?? []),
      { ...archived, billing: receipt.billing, archived_at: now, archived_reason: 'retry' },
    ];
    options.oneclick_intake_receipt = null;
  }
  options.oneclick_intake_pending = { source_digest, request_id, started_at: now, retry };
  await work.persist();
  services.recognizing.add(source_digest);
  return { source_digest, request };
}

/** Whatever fails here, the model's answers are kept: the next recognition pays only for those that are missing. */
async function carryOut(services: Services, id: string, begun: Begun): Promise<StoredIntake> {
  const { source_digest, request } = begun;
  const inTurn = <T>(step: (work: Work) => Promise<T>) => takeTurn(services, id, {}, step, 'own');
  try {
    const receipt = await services.intake.recognizeChecked(request);
    return await inTurn(work => storeResult(work, source_digest, receipt));
  } catch (error) {
    await inTurn(work => noteFailure(work, source_digest, error)).catch(() => {});
    throw error;
  } finally {
    services.recognizing.delete(source_digest);
  }
}

/** The seller may have changed the product meanwhile. The result counts as long as photos and SKUs are the same. */
async function storeResult(work: Work, source_digest: string, receipt: IntakeReceipt): Promise<StoredIntake> {
  const { job, draft } = work;
  if (sourceDigest(job, draft) !== source_digest) throw refuse('识别时照片或SKU有改动，请重新识别');
  const { request_id, failed, retry_required } = receipt;
  const saved_at = new Date().toISOString();
  const stored = { source_digest, request_id, receipt, failed, retry_required, saved_at };
  const { options } = job.preparation;
  options.oneclick_intake_receipt = stored;
  options.oneclick_intake_pending = null;
  await work.persist();
  return stored;
}

/** The seller may have started another recognition meanwhile. It can have the same request id. */
async function noteFailure(work: Work, source_digest: string, error: unknown): Promise<void> {
  const { oneclick_intake_pending: pending } = work.job.preparation.options;
  if (pending?.source_digest !== source_digest) return;
  pending.status = 'unknown';
  pending.error = messageOf(error);
  await work.persist();
}

async function previewsOf(services: Services, job: ProductJob): Promise<Record<string, string>> {
  const materials = await materialsOf(services, job);
  return Object.fromEntries(
    materials.filter(({ data_url }) => data_url).map(({ asset_id, data_url }) => [asset_id, data_url]),
  );
}
