import { setTimeout as letOthersRun } from 'node:timers/promises';
import { isFilled } from '../../../../contract/payload.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type {
  AcceptedReceipt,
  DeliveredAsset,
  ProductionModule,
  ProductionRequest,
} from '../../../../contract/products/orders.ts';
import { canonicalDigest, same } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { adoptText } from '../../adopted-texts.ts';
import { assertDeliveryUnchanged } from '../../files/job-files.ts';
import { moduleInputDigest, outcome } from '../../outdated-results.ts';
import { viewProduct } from '../../product-view.ts';
import type { ProductDraft } from '../../record.ts';
import { requireEditable, type Services, type Step, takeTurn, type Work } from '../../work.ts';
import { remainingInput } from '../order-contents.ts';
import { orderOf } from './answered-order.ts';
import { deliverImages } from './images-into-draft.ts';
import { interruptedReceipt, noteInterruption } from './interrupted-delivery.ts';
import { checkComplete } from './listing-check.ts';
import { withPrices } from './prices-and-stocks.ts';
import { withTitle } from './title.ts';
import { requireCurrent, writeResult } from './write-result.ts';

/** What a module's receipt has changed. */
interface Result {
  draft: ProductDraft;
  assets?: DeliveredAsset[];
}

/** What is noted of an order when its result was accepted. */
type Completion = Required<
  Pick<ProductionRequest, 'state' | 'receipt_id' | 'completed_at' | 'accepted_digest' | 'outcome'>
>;

type Module = (work: Work, services: Services, request: ProductionRequest) => Promise<Result>;

const MODULES: Record<ProductionModule, Module> = {
  images: deliverImages,
  title: takeTitle,
  skus: async (work, services) => ({
    draft: await writeResult(work, services, await withPrices(work, services)),
  }),
};

async function takeTitle(work: Work, services: Services): Promise<Result> {
  const draft = await writeResult(work, services, withTitle(work));
  const { title } = draft.form;
  await adoptText({ ...work, draft }, services, { skill: 'title', value: title, source: 'selected' });
  return { draft };
}

/** It is also the name of a folder. */
const RECEIPT_ID = /^(?=.*[a-z\d])[\w.-]{0,119}[\w-]$/i;

/**
 * Takes over what was made for an order. `body` is the receipt of its producer. It must answer the order exactly, and the
 * product must still be what it was ordered for. A delivery of images that was interrupted is finished with its receipt.
 */
export const acceptReceipt: Step<ProductView> = async (work, services) => {
  const { job, body } = work;
  const interrupted = interruptedReceipt(job);
  if (interrupted && same(interrupted, body)) job.state = 'editing';
  requireEditable(job);
  try {
    return await takeResult(work, services);
  } catch (error) {
    if (job.preparation.pending_receipt) await noteInterruption(work, error);
    throw error;
  }
};

/** Finishes a delivery of images that was interrupted. When that isn't possible, the job's `error` says why. */
export async function finishDelivery(services: Services, id: string): Promise<void> {
  const receipt = interruptedReceipt(services.jobs.get(id));
  if (receipt) await takeTurn(services, id, receipt, acceptReceipt, 'own').catch(() => {});
}

const takeResult: Step<ProductView> = async (work, services) => {
  const { job, draft, body } = work;
  const { preparation } = job;
  const fingerprint = canonicalDigest(body);
  const request = orderOf(work);
  const { receipt_id, evidence } = body;
  if (typeof receipt_id !== 'string' || !RECEIPT_ID.test(receipt_id)) throw refuse('回执编号无效', 400);
  requireCurrent(job, draft, request);
  // The digests and checks of many images take a while. Everything else goes on between them.
  await letOthersRun(0);
  const known = Object.hasOwn(preparation.receipts, receipt_id) && preparation.receipts[receipt_id];
  if (known) {
    if (known.fingerprint !== fingerprint) throw refuse('这个回执编号已用于其他内容，请换一个编号提交');
    await assertDeliveryUnchanged(services.root, job.id, known);
    return viewProduct(services, job, draft);
  }
  if (request.state !== 'claimed') throw refuse('这项生产请求尚未领取或已经完成，不能再提交回执');
  if (!isFilled(evidence)) throw refuse('缺少实际生产与审核依据');

  const result = await MODULES[request.module](work, services, request);
  const at = new Date().toISOString();
  const completion: Completion = {
    state: 'completed',
    receipt_id,
    completed_at: at,
    accepted_digest: moduleInputDigest(job, result.draft, request.module),
    outcome: outcome(result.draft, request.module),
  };
  Object.assign(request, completion);
  request.input = remainingInput(request);
  await letOthersRun(0);
  const accepted: AcceptedReceipt = {
    fingerprint,
    request_id: request.id,
    assets: result.assets ?? [],
    evidence,
    at,
  };
  preparation.receipts = { ...preparation.receipts, [receipt_id]: accepted };
  preparation.status = '待确认';
  preparation.confirmed = null;
  preparation.pending_receipt = undefined;
  job.checked_digest = undefined;
  await work.persist();
  await checkComplete(work, services, result.draft);
  await letOthersRun(0);
  return viewProduct(services, job, result.draft);
};
