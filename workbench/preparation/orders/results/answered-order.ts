import type { DraftSku } from '../../../../contract/listings/drafts.ts';
import type { ProductionRequest } from '../../../../contract/products/orders.ts';
import { refuse } from '../../../../platform/refusal.ts';
import type { Work } from '../../work.ts';

type OrderAnswer = Pick<
  ProductionRequest,
  'job_id' | 'builder_id' | 'request_id' | 'input_revision' | 'input_digest' | 'producer'
>;

/** What a part of this program hands over for an order. Other programs send the same, also with images. */
export type Receipt = OrderAnswer & { receipt_id: string; evidence: string } & (
    | { title: unknown; facts_confirmed: true }
    | { skus: Partial<DraftSku>[] }
  );

/** What a receipt says about the order that it answers. */
export function answerTo(order: ProductionRequest): OrderAnswer {
  const { job_id, builder_id, id: request_id, input_revision, input_digest, producer } = order;
  return { job_id, builder_id, request_id, input_revision, input_digest, producer };
}

/** The order that a receipt answers. Fails when it names another product, another version, or another producer. */
export function orderOf({ job, body }: Work): ProductionRequest {
  const request = Object.values(job.preparation.requests).find(({ id }) => id === body.request_id);
  if (!request) throw refuse('没有这项生产请求，请重新领取', 404);
  if (Object.entries(answerTo(request)).some(([key, value]) => body[key] !== value))
    throw refuse('回执任务、版本或执行方不匹配');
  return request;
}
