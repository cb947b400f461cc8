import { isDeepStrictEqual } from 'node:util';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { confirmedFacts } from '../../contract/products/confirmed-facts.ts';
import type { RuleHit } from '../../contract/products/forbidden-words.ts';
import {
  type AdoptedText,
  adoptedCopy,
  type CopySkill,
  type CopySkillEntry,
  type CopyValues,
} from '../../contract/products/listing-texts.ts';
import type { ProductPlan, TitleDecision } from '../../contract/products/plan.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { values } from '../../contract/skus/sop-sku-limits.ts';
import type { SkuValues } from '../../contract/skus/texts.ts';
import { isAdopted } from '../../images/plans/planned-product.ts';
import { same } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { skuFactIds } from '../../skus/tables/sku-facts.ts';
import {
  blockingRuleHits,
  copyValue,
  factsDigest,
  ruleHits,
  SYSTEM_SOURCE,
} from '../plan/sop-product-plan/index.ts';
import type { Preparation } from './record.ts';
import { judgeTitle } from './title-check.ts';
import type { Services, Work } from './work.ts';

const MOST_NAMED_WORDS = 5;

/** A text with the skill that it belongs to. */
export interface Copy<Skill extends CopySkill = CopySkill> {
  skill: Skill;
  value: CopyValues[Skill];
  source: string;
}

/** A text that can be adopted. Selling points may only say what a confirmed fact says. */
export function usableCopy<Skill extends CopySkill>(
  { facts = [] }: Pick<PreparationRecord, 'facts'>,
  skill: Skill,
  value: unknown,
): CopyValues[Skill] {
  const copy = copyValue(value, skill);
  if (skill !== 'selling_points') return copy;
  const points = copy as CopyValues['selling_points'];
  if (points.length === 0 || !points.every(({ text }) => text.trim()))
    throw refuse('请至少保留一条卖点，并填写每条卖点的内容');
  const known = new Set(confirmedFacts(facts).map(({ id }) => id));
  if (!points.every(({ fact_ids }) => fact_ids.every(id => known.has(id))))
    throw refuse('卖点候选引用了不存在的已确认事实');
  return copy;
}

/** Refuses texts when a word that the law forbids stands in them, or elsewhere in the plan that they belong to. */
export function refuseForbiddenWords({ operation_plan }: Preparation, copies: Copy[], refusal: string): void {
  const plan = { ...operation_plan?.proposed, ...planFields(copies) };
  const hits = blockingRuleHits(ruleHits(plan, operation_plan?.rule_words));
  if (hits.length === 0) return;
  throw refuse(`${refusal}${nameWords(hits)}`);
}

/** Forbidden words with the texts that they stand in. */
export function nameWords(hits: RuleHit[]): string {
  const named = hits.slice(0, MOST_NAMED_WORDS).map(({ label, word }) => `${label}「${word}」`);
  return `${named.join('；')}${hits.length > MOST_NAMED_WORDS ? '等' : ''}`;
}

/**
 * Adopts a text that the seller has decided on elsewhere, so that no earlier one comes back. What stores would refuse in a
 * title is noted with it.
 */
export async function adoptText(
  { job, draft }: Pick<Work, 'job' | 'draft'>,
  services: Services,
  copy: Copy,
): Promise<void> {
  const { skill, value } = copy;
  const title_rule = skill === 'title' ? await judgeTitle(services, draft, value as string) : undefined;
  noteAdopted(job.preparation, [copy], title_rule);
}

/** Takes over the texts that the seller has changed in a form: no later proposal replaces them by itself. */
export function syncCopySkills(preparation: Preparation, before: DraftForm, after: DraftForm): void {
  for (const skill of ['title', 'description'] as const) {
    const value = after[skill];
    if (!value?.trim() || value === before[skill]) continue;
    noteAdopted(preparation, [{ skill, value, source: 'manual' }], undefined);
  }
  if (!same(values(before), values(after))) adoptSkuTexts(preparation, values(before), after);
}

/** Adopts the SKU texts that have changed. Others may have been chosen for the next adoption, and aren't in the draft yet. */
export function adoptSkuTexts(preparation: Preparation, before: SkuValues[], after: DraftForm): void {
  const { copy_skills } = preparation;
  // Without SKUs, nothing is decided yet about the texts of those that will come.
  if (!after.skus?.length) {
    delete copy_skills?.sku_copy;
    return;
  }
  const skus = new Map(after.skus.map(sku => [sku.id, sku]));
  const value = values(after).map(row => {
    const earlier = before.find(({ id }) => id === row.id);
    const chosen = copy_skills?.sku_copy?.adopted?.value.find(({ id }) => id === row.id);
    if (chosen && isDeepStrictEqual(row, earlier)) return chosen;
    return { ...row, fact_ids: skuFactIds(preparation, skus.get(row.id) ?? {}) };
  });
  const adopted = adoptedCopy('sku_copy', value, 'manual');
  preparation.copy_skills = { ...copy_skills, sku_copy: { ...copy_skills?.sku_copy, adopted } };
}

/** Notes adopted texts in the product's record. A plan that is still under review follows them. */
export function noteAdopted(
  preparation: Preparation,
  copies: Copy[],
  title_rule: AdoptedText['title_rule'],
): void {
  for (const copy of copies) {
    const { skill, value, source } = copy;
    const entry = preparation.copy_skills?.[skill];
    const adopted = {
      ...adoptedCopy(skill, value, source),
      ...(skill === 'title' && ({ title_rule } satisfies Partial<AdoptedText>)),
      ...(source === SYSTEM_SOURCE &&
        ({ facts_digest: factsDigest(preparation.facts) } satisfies Partial<AdoptedText>)),
    };
    const noted: CopySkillEntry<typeof adopted, unknown> = { ...entry, adopted };
    preparation.copy_skills = { ...preparation.copy_skills, [skill]: noted };
  }
  const plan = preparation.operation_plan;
  if (!plan?.proposed || isAdopted(plan)) return;
  plan.proposed = { ...plan.proposed, ...planFields(copies, plan.proposed) };
  plan.rule_hits = ruleHits(plan.proposed, plan.rule_words);
}

/** The texts as a plan has them. */
export function planFields(copies: Copy[], { title_decision }: ProductPlan = {}): Partial<ProductPlan> {
  const fields: Partial<ProductPlan> = Object.fromEntries(copies.map(({ skill, value }) => [skill, value]));
  const title = copies.find(({ skill }) => skill === 'title');
  if (!title) return fields;
  const source = title.source === 'manual' ? 'manual' : 'ai';
  return { ...fields, title_decision: titleDecision(title.value as string, { ...title_decision, source }) };
}

/** How a plan came to its title, as far as that is known. */
export function titleDecision(final_title: string, known: Partial<TitleDecision> = {}): TitleDecision {
  return { original_title: '', ai_suggested_title: '', source: 'ai', ...known, final_title };
}
