import { randomUUID } from 'node:crypto';
import { confirmedFacts, factText } from '../../../../contract/products/confirmed-facts.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type {
  CopyCandidate,
  CopySkill,
  CopySkillEntry,
  CopyValues,
} from '../../../../contract/products/listing-texts.ts';
import type { PlanContext, TextFacts } from '../../../../contract/products/plan-proposal.ts';
import { trimmed } from '../../../../contract/readiness/draft-parts.ts';
import { sellingPointsOf } from '../../../../images/plans/planned-product.ts';
import { same } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { offeredSkus } from '../../../plan/plan-hashes.ts';
import { usableCopy } from '../../adopted-texts.ts';
import { forgetAnswer, paidAnswer, unlessRefused } from '../../paid-text-answers.ts';
import { plannedProduct } from '../../planned-images.ts';
import { viewProduct } from '../../product-view.ts';
import type { Services, Step, Work } from '../../work.ts';
import { fitTexts, requireSkus } from '../sku-texts.ts';
import { askForTitles } from './proposed-titles.ts';
import { isRerun, type Proposal, purposeOf, skillOf } from './text-request.ts';

type SkuTexts = CopyValues['sku_copy'];

const MODEL_SOURCE = 'ai_plan';
const MOST_SKU_OPTIONS = 5;

/** Gets new texts: from a client that has them already, from the confirmed facts, or from a model. */
export const proposeCopy: Step<Proposal> = async (work, services) => {
  const { value } = work.body;
  const skill = skillOf(work.body);
  if (skill === 'sku_copy') requireSkus(work.draft);
  if (value !== undefined) {
    const isList = Array.isArray(value) && value.length > 0 && (skill === 'title' || skill === 'description');
    return { options: isList ? value : [value], source: 'ai_candidate' };
  }
  if (skill === 'title') return askForTitles(work, services);
  if (skill === 'description') return { options: describe(work), source: 'confirmed_facts' };
  return askForCopy(work, services, skill);
};

/** The seller can choose from the proposed texts. Nothing is adopted yet. */
export async function keepCandidates(
  work: Work,
  services: Services,
  { options: proposed, source, reruns }: Proposal,
): Promise<ProductView> {
  const { job, draft, body, persist } = work;
  const { preparation } = job;
  const skill = skillOf(body);
  const entry = preparation.copy_skills?.[skill];
  const options = await unlessRefused(work, purposeOf(skill), () => {
    const usable = proposed.map(option => usableCopy(preparation, skill, option));
    return skill === 'sku_copy' ? skuOptions(work, services, usable[0] as SkuTexts, source) : usable;
  });
  const [value] = options;
  const candidate = {
    ...newCandidate(skill, options, source),
    ...(skill === 'title' &&
      ({ reruns: reruns ?? entry?.candidate?.reruns } satisfies Partial<CopyCandidate>)),
  };
  const proposals: CopySkillEntry = { ...entry, candidate, recommended: { value } };
  preparation.copy_skills = { ...preparation.copy_skills, [skill]: proposals };
  forgetAnswer(job, purposeOf(skill));
  // Who still sees the earlier list can't choose from this one.
  preparation.revision += 1;
  await persist();
  return viewProduct(services, job, draft);
}

/** Texts that the seller can choose from. */
export function newCandidate(skill: CopySkill, options: unknown[], source: string): CopyCandidate {
  const created_at = new Date().toISOString();
  return { id: randomUUID(), skill, value: options[0], options, source, status: 'candidate', created_at };
}

/** The texts as the draft takes them. When they are written anew, earlier ones stay to choose from. */
function skuOptions(work: Work, services: Services, planned: SkuTexts, source: string): SkuTexts[] {
  const { job, body } = work;
  const { candidate } = job.preparation.copy_skills?.sku_copy ?? {};
  const earlier = isRerun(body) ? (candidate?.options ?? []) : [];
  // An answer that was paid for isn't lost because a single text says too much: that SKU keeps its own.
  const { texts } = fitTexts(work, services, planned, { preserve_unsupported: source === MODEL_SOURCE });
  return [texts, ...earlier.filter(option => !same(option, texts))].slice(0, MOST_SKU_OPTIONS);
}

/** Three ways to describe the product with what is known about it. */
function describe({ job, draft }: Work): string[] {
  const points = sellingPointsOf(plannedProduct(job, draft))
    .map(({ text }) => text.trim())
    .filter(Boolean);
  // What a source table says about its SKUs is only for the seller.
  const facts = confirmedFacts(job.preparation.facts)
    .filter(({ matrix }) => !matrix)
    .map(({ field, value }) => `${field}：${factText(value)}`);
  // Some facts were read from a longer text that the seller has written. It is a fact itself, and says them already.
  const distinct = [...new Set(facts)].filter(
    fact => !facts.some(other => other !== fact && other.includes(fact)),
  );
  const whole = [...points, ...distinct].join('；');
  if (!whole) throw refuse('先确认商品事实或采用卖点，再生成商品描述');
  return [whole, points.length > 0 ? `核心卖点：${points.join('；')}` : whole, `商品介绍：${whole}`];
}

async function askForCopy(
  { job, draft, body }: Work,
  services: Services,
  skill: 'selling_points' | 'sku_copy' | 'audiences',
): Promise<Proposal> {
  const { preparation, builder_id: id } = job;
  const { name, source, direction, facts, attachments, operation_plan, copy_skills } = preparation;
  const { benchmark_reference: benchmark } = preparation;
  const { title, description } = draft.form;
  const { candidate, adopted } = copy_skills?.[skill] ?? {};
  const scope = skill === 'sku_copy' ? 'sku_copy' : 'full';
  const context: PlanContext & TextFacts = {
    scope,
    name,
    source,
    original_title: title,
    original_description: description,
    attachments: attachments.map(({ id, name, dimensions }) => ({ id, name, dimensions })),
    image_analysis: operation_plan?.image_analysis ?? null,
    benchmark_reference: benchmark?.status === 'ready' ? benchmark.categories : null,
    facts: confirmedFacts(facts),
    direction,
    skus: offeredSkus(draft.form),
    previous: candidate ?? adopted ?? null,
  };
  const content = trimmed(body.content) || direction.trim() || '生成本款文案';
  const { revision } = draft;
  const { plan } = await paidAnswer(services, job, purposeOf(skill), { content, context }, () =>
    services.invoke('builder.sop_plan', { id, revision, scope, content, context }),
  );
  return { options: [plan?.[skill]], source: MODEL_SOURCE };
}
