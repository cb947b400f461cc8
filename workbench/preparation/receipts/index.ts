/*
 * Checks a receipt against its order, writes the new title or SKUs into the draft and completes
 * the order. The checks here come before the write: the receipt has to fit its order, the product
 * has to be unchanged, and a receipt that is already known ends the call early. Order and receipt
 * are updated only after `writeResult` has returned the new draft, and the job is stored last.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import type { JobView } from '../../../contract/jobs.ts';
import type { AcceptedReceipt, ProductionRequest } from '../../../contract/preparation.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { moduleInputDigest, outcome } from '../digests.ts';
import { viewProduct } from '../view.ts';
import { requireEditable, type Step, type Work } from '../work.ts';
import { writeResult } from './result.ts';
import { withPrices } from './skus.ts';
import { withTitle } from './title.ts';

/** It is also the name of a folder. */
const RECEIPT_ID = /^(?=.*[a-z\d])[\w.-]{0,119}[\w-]$/i;

/**
 * Takes over what was made for an order. `body` is the receipt of its producer. It must answer the order exactly, and the
 * product must still be what it was ordered for.
 */
export const acceptReceipt: Step<JobView> = async (work, services) => {
  const { job, draft, body } = work;
  const { preparation } = job;
  requireEditable(job);
  const request = orderOf(work);
  const { receipt_id, evidence } = body;
  // Up to 120 characters, with at least one letter or digit and no dot at the end, so `..` can't
  // become a folder name.
  if (typeof receipt_id !== 'string' || !RECEIPT_ID.test(receipt_id)) throw refuse('回执编号无效', 400);
  const digest = moduleInputDigest(job, draft, request.module);
  // Accepting a result changes the draft, so a completed order is compared by the digest that was
  // taken afterwards. A repeated receipt therefore passes here until the product changes again.
  if (request.state === 'stale' || (request.accepted_digest ?? request.input_digest) !== digest)
    throw refuse('回执已过期，不能覆盖当前资料');

  const fingerprint = canonicalDigest(body);
  // `hasOwn` keeps an id such as `constructor` from finding an inherited property.
  const known = Object.hasOwn(preparation.receipts, receipt_id) && preparation.receipts[receipt_id];
  // The same receipt sent again gets the current view, and nothing is written. This has to precede
  // the check for `claimed`, which a completed order fails.
  if (known) {
    if (known.fingerprint !== fingerprint) throw refuse('这个回执编号已用于其他内容，请换一个编号提交');
    return viewProduct(services, job, draft);
  }
  if (request.state !== 'claimed') throw refuse('这项生产请求尚未领取或已经完成，不能再提交回执');
  if (typeof evidence !== 'string' || !evidence.trim()) throw refuse('缺少实际生产与审核依据');

  if (request.module === 'images') throw refuse('图片交付尚未开放', 503);
  const form = request.module === 'title' ? withTitle(work) : await withPrices(work, services);
  const after = await writeResult(work, services, form);

  const at = new Date().toISOString();
  Object.assign(request, {
    state: 'completed',
    receipt_id,
    completed_at: at,
    accepted_digest: moduleInputDigest(job, after, request.module),
    outcome: outcome(after, request.module),
  });
  const accepted: AcceptedReceipt = { fingerprint, request_id: request.id, assets: [], evidence, at };
  preparation.receipts = { ...preparation.receipts, [receipt_id]: accepted };
  // The draft has a new result, so an earlier confirmation or check no longer counts.
  Object.assign(preparation, { status: '待确认', confirmed: null });
  job.checked_digest = undefined;
  await work.persist();
  return viewProduct(services, job, after);
};

/** The order that a receipt answers. Fails when it names another product, another version, or another producer. */
function orderOf({ job, body }: Work): ProductionRequest {
  const request = Object.values(job.preparation.requests).find(({ id }) => id === body.request_id);
  if (!request) throw refuse('没有这项生产请求，请重新领取', 404);
  const { input_revision, input_digest, producer } = request;
  // Compared below without conversion, so a number sent as text doesn't match.
  const expected: Payload = {
    job_id: job.id,
    builder_id: job.builder_id,
    input_revision,
    input_digest,
    producer,
  };
  if (Object.entries(expected).some(([key, value]) => body[key] !== value))
    throw refuse('回执任务、版本或执行方不匹配');
  return request;
}
