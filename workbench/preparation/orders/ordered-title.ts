import type { AnswerTo } from '../../../contract/commands/on-products.ts';
import type { TitleOrder } from '../../../contract/listings/drafts.ts';
import type { ProductionRequest } from '../../../contract/products/orders.ts';
import { copyRecord } from '../../../platform/copy-record.ts';
import { messageOf } from '../../../platform/failure.ts';
import { refuse } from '../../../platform/refusal.ts';
import { outcome } from '../outdated-results.ts';
import { viewProduct } from '../product-view.ts';
import { requireProduct } from '../record.ts';
import { type Action, type ActionStep, nextStep, type Services, type Step, takeTurn } from '../work.ts';
import { claim, openRequest } from './open-and-claim.ts';
import { answerTo, type Receipt } from './results/answered-order.ts';
import { acceptReceipt } from './results/index.ts';

const PRODUCER = 'configured-model';

/** What a model has proposed, and the order that it was for. */
export interface ProposedTitles {
  titles: string[];
  model: string;
  request_id: string;
}

/**
 * Asks a model for titles. This can take minutes, so the product isn't kept from others meanwhile. Who asks again before
 * the answer is there gets the same titles: each answer is paid for.
 */
export const proposeTitles: Action<AnswerTo<'titles'>> = async (services, id, body) => {
  const { order, question } = await takeTurn(services, id, body, claimTitle, 'current');
  const { id: request_id, state, candidates } = order;
  if (state === 'completed') return { titles: [], notice: '标题已经写好，不用再生成' };
  // The seller has changed the title that was chosen. The proposals are still good.
  if (state === 'pending' && candidates) return { ...candidates, request_id };
  return askForTitles(services, order, question);
};

/** The seller takes one of the proposed titles. */
export const selectTitle: ActionStep<'title_select'> = async (work, services) => {
  const { request_id, title } = work.body;
  const order = Object.values(work.job.preparation.requests).find(({ id }) => id === request_id);
  const { candidates } = order ?? {};
  if (!order || !candidates?.titles.some(candidate => candidate === title))
    throw refuse('这个标题不在候选标题中，请重新选择');
  const claimed = await claim(work, order, PRODUCER);
  const receipt_id = `title-${request_id}`;
  if (order.state === 'completed') {
    if (work.draft.form.title === title && order.outcome === outcome(work.draft, 'title'))
      return viewProduct(services, work.job, work.draft);
    // All candidates were paid for, so the seller can take another one. Its receipt replaces the earlier one.
    order.state = 'claimed';
    delete work.job.preparation.receipts[receipt_id];
  }
  const receipt: Receipt = {
    ...answerTo(claimed),
    receipt_id,
    title,
    facts_confirmed: true,
    evidence: `模型候选 ${candidates.model}；运营选择确认 ${new Date().toISOString()}`,
  };
  return nextStep(work, services, acceptReceipt, receipt);
};

/** Claims the order for a title. Returns it as it was before. */
const claimTitle: Step<{ order: ProductionRequest; question: TitleOrder }> = async (work, services) => {
  const { job, draft, body } = work;
  const order = await nextStep(work, services, openRequest, { ...body, module: 'title' });
  if (order.state !== 'completed') {
    if (order.producer && order.producer !== PRODUCER) throw refuse('标题已由其他生产方接单');
    await claim(work, order, PRODUCER);
  }
  const question = { id: job.builder_id, revision: draft.revision, source_title: job.preparation.name };
  return { order, question };
};

async function askForTitles(
  services: Services,
  order: ProductionRequest,
  question: TitleOrder,
): Promise<ProposedTitles> {
  const { titlesInWork, invoke } = services;
  const asked = titlesInWork.get(order.id) ?? invoke('builder.sop_titles', question);
  titlesInWork.set(order.id, asked);
  const forget = () => titlesInWork.get(order.id) === asked && titlesInWork.delete(order.id);
  const answer = await asked.catch(async error => {
    forget();
    await noteOutcome(services, order, { error: messageOf(error) });
    throw error;
  });
  const titles = [...answer.titles, ...(order.candidates?.titles ?? [])];
  await noteOutcome(services, order, { candidates: { ...answer, titles } });
  // When they can't be stored, the next one who asks gets them from here.
  forget();
  return { ...answer, request_id: order.id };
}

/** Notes what came of an order. Other changes of the product since don't matter. */
function noteOutcome(
  { jobs }: Services,
  { id, job_id }: ProductionRequest,
  { candidates, error }: Pick<ProductionRequest, 'candidates' | 'error'>,
): Promise<unknown> {
  return jobs.inTurn(job_id, async save => {
    const job = copyRecord(jobs.get(job_id));
    requireProduct(job);
    const { preparation } = job;
    const order = preparation.requests[id] as ProductionRequest;
    // An outdated order says nothing about the product as it is now.
    if (order.state !== 'stale' && (error || order.error))
      preparation.status = error ? '阻塞：生产失败' : '准备中';
    order.error = error;
    if (candidates) order.candidates = candidates;
    await save({ preparation });
  });
}
