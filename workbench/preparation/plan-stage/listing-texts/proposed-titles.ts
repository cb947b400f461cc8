/*
 * Asks a model for titles and returns the first three as a proposal, along with how often each
 * place was written anew. A rerun is counted before the question is put together, so a refused one
 * costs nothing. The question combines adopted selling points with keywords from the benchmark and
 * goes through paidAnswer. The new counts last only if the caller stores the proposal.
 */
import type { Payload } from '../../../../contract/commands/index.ts';
import type { CopyCandidate } from '../../../../contract/products/listing-texts.ts';
import type { PreparationRecord } from '../../../../contract/products/preparation.ts';
import { adoptedSellingPoints } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { paidAnswer } from '../../paid-text-answers.ts';
import { plannedProduct } from '../../planned-images.ts';
import type { Services, Work } from '../../work.ts';
import { isRerun, type Proposal, purposeOf } from './text-request.ts';

const TITLES = 3;
const MOST_RERUNS = 2;
const MOST_KEYWORDS = 10;
const MOST_POINTS = 20;

/** Each title of the list can be written anew a few times. The answer replaces all of them. */
export async function askForTitles({ job, draft, body }: Work, services: Services): Promise<Proposal> {
  const { preparation, builder_id: id } = job;
  const { revision, form } = draft;
  // Generating without a rerun starts with empty counts, so a fresh list can be rewritten in full
  // again.
  const reruns = isRerun(body) ? countRerun(preparation.copy_skills?.title?.candidate, body) : {};
  const product = plannedProduct(job, draft);
  const question = {
    source_title: preparation.name,
    context: {
      adopted_selling_points: adoptedSellingPoints(product)
        .slice(0, MOST_POINTS)
        .map(({ text }) => text),
      benchmark_keywords_reference_only: benchmarkKeywords(preparation),
    },
  };
  const { titles } = await paidAnswer(services, job, purposeOf('title'), { form, ...question }, async () => {
    const answer = await services.invoke('builder.sop_titles', { id, revision, ...question });
    // Refusing inside the callback keeps a list that is too short from being handed to paidAnswer
    // as an answer.
    if (answer.titles.length < TITLES) throw refuse('标题候选不足3条，请核对资料后重试');
    return answer;
  });
  return { options: titles.slice(0, TITLES), source: 'ai_title', reruns };
}

function countRerun(
  candidate: CopyCandidate<string> | null | undefined,
  { option_index }: Payload,
): Record<string, number> {
  const { options = [], reruns = {} } = candidate ?? {};
  const index = Number.isInteger(option_index) ? Number(option_index) : 0;
  if (!(index in options)) throw refuse('标题候选索引无效');
  const count = reruns[index] ?? 0;
  if (count >= MOST_RERUNS) throw refuse('单条标题最多重新生成2次');
  // Counts belong to the place, not to the title. From {1: 1}, a rerun of index 1 gives {1: 2},
  // and the next one is refused.
  return { ...reruns, [index]: count + 1 };
}

/** What buyers search for when they look for such products. */
function benchmarkKeywords({ benchmark_reference: benchmark }: PreparationRecord): string[] {
  if (benchmark?.status !== 'ready') return [];
  // The cut comes before blanks are dropped, so ten items with two blank ones give eight keywords.
  return benchmark.categories.title_keyword_reference.items
    .slice(0, MOST_KEYWORDS)
    .map(({ title, keyword }) => String(title || keyword || ''))
    .filter(Boolean);
}
