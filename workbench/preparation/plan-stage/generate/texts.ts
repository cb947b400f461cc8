import { randomUUID } from 'node:crypto';
import {
  COPY_SKILLS,
  type CopyCandidate,
  type CopySkill,
  type CopySkills,
} from '../../../../contract/copy-skills.ts';
import { TITLE_LENGTH } from '../../../../contract/listing-texts.ts';
import type { PlannedSkuText, PlanScope, ProductPlan } from '../../../../contract/product-plan.ts';
import { confirmedFacts, factText, skuValues } from '../../../../images/design/fact-texts.ts';
import { adoptedTexts } from '../../../../images/plans/planned-product.ts';
import { Refusal } from '../../../../platform/refusal.ts';
import { factsDigest, SYSTEM_SOURCE } from '../../../plan/sop-product-plan/index.ts';
import { skuFactIds } from '../../../sources/sku-fact-ids.ts';
import { displayValues } from '../../../sources/sop-sku-copy/index.ts';
import { type Copy, noteAdopted, usableCopy } from '../../adopted-copy.ts';
import { same } from '../../digests.ts';
import type { Preparation, ProductDraft } from '../../record.ts';
import { engineFor } from '../../skus/sku-copy-actions.ts';
import type { Services, Work } from '../../work.ts';

/** The texts of a new plan, and what a person has to look at. */
export interface Texts {
  plan: ProductPlan;
  issues: string[];
  /** Some of them aren't in the draft yet. */
  has_new: boolean;
}

const UNUSABLE = '有规格文字过长或含有不允许的内容';

/**
 * Decides which of the proposed texts the product takes over. Those that it has already stay, and the seller can choose the
 * new ones instead. A single text that was asked for replaces the old one. `shown` are the texts that the plan's images of
 * SKUs have now.
 */
export function settleTexts(
  work: Work,
  services: Services,
  scope: PlanScope,
  proposed: ProductPlan,
  shown: PlannedSkuText[] | undefined,
): Texts {
  const { job, draft } = work;
  const { preparation } = job;
  const changesSkus = scope === 'full' || scope === 'sku_copy';
  const skus = changesSkus ? skuTexts(work, services, proposed) : { plan: proposed, issues: [] };
  const described = scope === 'full' ? withDescription(skus.plan, preparation) : skus.plan;

  const isOneText = scope === 'title' || scope === 'sku_copy';
  const adopted = isOneText ? [copyOf(preparation, described, scope)] : [];
  if (scope === 'full') adopted.push(...sortTexts(preparation, draft, described));
  if (adopted.length > 0) noteAdopted(preparation, adopted, undefined);
  const sku_copy = settledRows(work, described);
  const plan = withSkuTexts({ ...described, ...adoptedTexts(preparation), sku_copy }, shown);
  return { plan, issues: skus.issues, has_new: adopted.length > 0 };
}

/** Why nothing can be written around the texts that the SKUs have. Then they stay as the seller has made them. */
export function skuTextFault(work: Work, services: Services): string | undefined {
  const { job, draft } = work;
  if (draft.form.skus.length === 0) return undefined;
  try {
    const request = { rows: presentRows(work), preserve_unsupported: true, persist: false };
    const { length_check } = engineFor(work, services).preview(structuredClone(job), draft, request);
    return length_check.can_apply ? undefined : UNUSABLE;
  } catch (error) {
    if (error instanceof Refusal) return error.message;
    throw error;
  }
}

function skuTexts(work: Work, services: Services, proposed: ProductPlan) {
  const { sku_copy_review: _, ...plan } = proposed;
  const fault = skuTextFault(work, services);
  if (fault) {
    const reason = `SKU文案保留了您的原文：${fault}。请修改后再采用`;
    const review = { status: 'manual_required' as const, reason };
    return { plan: { ...plan, sku_copy: presentRows(work), sku_copy_review: review }, issues: [reason] };
  }
  const request = { rows: plan.sku_copy, preserve_unsupported: true, persist: false };
  const { rows, repairs } = engineFor(work, services).preview(work.job, work.draft, request);
  const facts = new Map(plan.sku_copy?.map(({ id, fact_ids }) => [id, fact_ids]));
  const sku_copy = rows.map(({ id, value1, value2 }) => {
    return { id, value1, value2, fact_ids: facts.get(id) ?? [] };
  });
  return { plan: { ...plan, sku_copy }, issues: repairs.map(({ value, reason }) => `${value}：${reason}`) };
}

function presentRows({ job: { preparation }, draft }: Pick<Work, 'job' | 'draft'>): PlannedSkuText[] {
  const adopted = new Map(preparation.copy_skills?.sku_copy?.adopted?.value.map(row => [row.id, row]));
  const skus = new Map(draft.form.skus.map(sku => [sku.id, sku]));
  return displayValues(preparation, draft.form).map(own => {
    const fact_ids = skuFactIds(preparation, skus.get(own.id) ?? {});
    const { id, value1, value2, ...row } = { fact_ids, ...(adopted.get(own.id) ?? own) };
    return { id, value1, value2, fact_ids: row.fact_ids };
  });
}

function withDescription(plan: ProductPlan, { facts }: Preparation): ProductPlan {
  if (plan.description) return plan;
  const general = confirmedFacts(facts).filter(({ matrix }) => !matrix);
  const statements = general.map(({ field, value }) => `${field}：${factText(value)}`);
  return { ...plan, description: statements.join('；') };
}

/** Returns the texts that the product takes over. Where it has one already, the new one is only offered. */
function sortTexts(preparation: Preparation, draft: ProductDraft, plan: ProductPlan): Copy[] {
  const isEmpty = (skill: CopySkill) => !plan[skill] || (plan[skill] as { length: number }).length === 0;
  const proposed = COPY_SKILLS.filter(
    skill => !isEmpty(skill) && !(skill === 'sku_copy' && plan.sku_copy_review),
  );
  return proposed.flatMap(skill => {
    const copy = copyOf(preparation, plan, skill);
    const { invalidated: _, ...entry } = preparation.copy_skills?.[skill] ?? {};
    const isKept = isCurrent(preparation, preparation.copy_skills?.[skill]);
    const present = isKept ? entry.adopted?.value : ownText(draft, skill, entry.adopted?.value);
    const isOffered = present !== undefined && !same(present, copy.value);
    const offer = { candidate: isOffered ? candidateOf(copy) : null, recommended: { value: copy.value } };
    preparation.copy_skills = { ...preparation.copy_skills, [skill]: { ...entry, ...offer } };
    if (isKept) return [];
    return isOffered ? [{ skill, value: present, source: 'manual' } as Copy] : [copy];
  });
}

function copyOf(preparation: Preparation, plan: ProductPlan, skill: CopySkill): Copy {
  return { skill, value: usableCopy(preparation, skill, plan[skill]), source: SYSTEM_SOURCE };
}

/** Texts that the program has written itself are outdated with the facts that they were written from. */
function isCurrent({ facts }: Preparation, entry: CopySkills[CopySkill]): boolean {
  const { source, facts_digest } = entry?.adopted ?? {};
  if (!source || entry?.invalidated) return false;
  return source !== SYSTEM_SOURCE || !facts_digest || facts_digest === factsDigest(facts);
}

/** What the seller has written in the listing builder, where nobody adopts it. */
function ownText({ form }: ProductDraft, skill: CopySkill, written: unknown): string | undefined {
  const text = skill === 'title' || skill === 'description' ? (form[skill] ?? '').trim() : '';
  const isUsable = skill === 'title' ? [...text].length === TITLE_LENGTH : text !== '';
  return isUsable && text !== written ? text : undefined;
}

function candidateOf({ skill, value }: Copy): CopyCandidate {
  return {
    id: randomUUID(),
    skill,
    value,
    options: [value],
    source: 'candidate',
    status: 'candidate',
    created_at: new Date().toISOString(),
  };
}

/** One row for each SKU of the draft. Some may be newer than the texts. */
export function settledRows(work: Work, { sku_copy }: ProductPlan): PlannedSkuText[] {
  const adopted = new Set(work.job.preparation.copy_skills?.sku_copy?.adopted?.value.map(({ id }) => id));
  const proposed = new Map(sku_copy?.map(row => [row.id, row]));
  return presentRows(work).map(row => (adopted.has(row.id) ? row : (proposed.get(row.id) ?? row)));
}

/** The image of a SKU follows when the SKU's text changes. */
function withSkuTexts(plan: ProductPlan, shown: PlannedSkuText[] = []): ProductPlan {
  const before = new Map(shown.map(row => [row.id, skuValues(row)]));
  const after = new Map(plan.sku_copy?.map(row => [row.id, skuValues(row)]));
  const images = plan.images?.map(image => {
    const [sku = '', ...others] = image.kind === 'sku' ? image.sku_ids : [];
    const copy = after.get(sku);
    if (others.length > 0 || copy === undefined || copy === (before.get(sku) ?? copy)) return image;
    const { dependency_digest: _, ...kept } = image;
    return { ...kept, copy };
  });
  return images ? { ...plan, images } : plan;
}
