/*
 * Brings a product's category and its benchmark page into the preparation record. A category
 * proposal takes two steps: proposeCategories gets the model's answer and adds a digest of its
 * context, then keepCategories normalizes the answer and stores it. Adopting a category and saving
 * a benchmark are single actions. All three storing paths end in storeBasics, which raises the
 * preparation's revision, persists and returns the new view.
 */
import { asList, asText, isFilled, isRecord } from '../../../contract/payload.ts';
import type {
  CategoryCandidate,
  ProductClassification,
} from '../../../contract/products/category-and-benchmark.ts';
import type { ProductView } from '../../../contract/products/listing-jobs.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { forgetAnswer, paidAnswer } from '../paid-text-answers.ts';
import { viewProduct } from '../product-view.ts';
import type { ActionStep, Services, Step, Work } from '../work.ts';
import { context, normalizeClassification, saveBenchmark } from './index.ts';

const MOST_LEVELS = 8;
const LONGEST_NAME = 100;
/** What a model is paid for here. */
const CATEGORIES = 'categories';

/** Asks a model which kind of product this is. */
export const proposeCategories: Step<Pick<ProductClassification, 'request_digest'>> = async (
  { job, draft },
  services,
) => {
  const { attachments, benchmark_reference } = job.preparation;
  const { id, revision, form } = draft;
  const known = context({ job, form, attachments });
  const comparator = benchmark_reference?.categories ?? null;
  const question = { context: known, comparator };
  const answer = await paidAnswer(services, job, CATEGORIES, question, () =>
    services.invoke('builder.product_classification', { id, revision, ...question }),
  );
  // An answer that is no record adds nothing, so the result then holds the digest alone. The
  // digest comes last to win over one in the answer, and it covers the context without the
  // comparator.
  return { ...(isRecord(answer) && answer), request_digest: canonicalDigest(known) };
};

export async function keepCategories(work: Work, services: Services, answer: object): Promise<ProductView> {
  const { preparation } = work.job;
  const existing = preparation.product_classification;
  // The existing classification goes in so that an adopted category outlasts the new proposal. If
  // normalizing throws, the paid answer has not yet been forgotten.
  preparation.product_classification = normalizeClassification(answer, { existing });
  forgetAnswer(work.job, CATEGORIES);
  return storeBasics(work, services);
}

/** The seller takes one of the proposed categories, or names another one. */
export const adoptCategory: ActionStep<'product_classification_adopt'> = async (work, services) => {
  const { job, body } = work;
  const { preparation } = job;
  // Lets a seller name a category before any proposal was stored.
  const known = preparation.product_classification ?? normalizeClassification(null, {});
  const proposed = known.candidates.find(({ id }) => id === body.candidate_id);
  // The typed category counts only if the id matches no candidate; both kinds must pass
  // requireUsable.
  const adopted = proposed ?? typedCategory(body.manual);
  requireUsable(adopted);
  preparation.product_classification = {
    ...known,
    current_adopted_category: adopted,
    current_adopted: adopted,
    adopted_at: new Date().toISOString(),
  };
  return storeBasics(work, services);
};

/** Keeps what the seller may learn from somebody else's product page, or why it couldn't be read. */
export const keepBenchmark: ActionStep<'benchmark_save'> = async (work, services) => {
  const { job, body } = work;
  const { preparation } = job;
  const { url, profile, error } = body;
  const rerun = body.rerun === true;
  preparation.benchmark_reference = saveBenchmark(preparation.benchmark_reference, {
    url,
    profile,
    error,
    rerun,
  });
  return storeBasics(work, services);
};

/** Nothing that was ordered for the product depends on this. */
async function storeBasics({ job, draft, persist }: Work, services: Services): Promise<ProductView> {
  job.preparation.revision += 1;
  await persist();
  return viewProduct(services, job, draft);
}

function typedCategory(typed: unknown): CategoryCandidate {
  if (!isRecord(typed)) throw refuse('商品类目候选不存在');
  return {
    id: 'manual',
    name: asText(typed.name).trim(),
    path: asList(typed.path).map(asText),
    reason: '运营手动填写',
    evidence: [],
    source_refs: [],
  };
}

/**
 * A path of 8 levels passes and one of 9 is refused; a name of 100 characters passes and one of
 * 101 is refused. The empty path needs its own test, because then only the name is left to check.
 */
function requireUsable({ name, path }: CategoryCandidate): void {
  const names = [name, ...path];
  const isUsable = names.every(part => isFilled(part) && part.length <= LONGEST_NAME);
  if (!isUsable || path.length === 0 || path.length > MOST_LEVELS) throw refuse('商品类目名称或路径无效');
}
