import type { ImageSlot } from '../../../../contract/images/planned-image.ts';
import { TITLE_LENGTH } from '../../../../contract/limits.ts';
import { confirmedFacts, factText, skuValues } from '../../../../contract/products/confirmed-facts.ts';
import {
  COPY_SKILLS,
  type CopySkill,
  type CopySkillEntry,
  type CopySkills,
  isSellersOwn,
} from '../../../../contract/products/listing-texts.ts';
import type { PlannedSkuText, PlanScope, ProductPlan } from '../../../../contract/products/plan.ts';
import { adoptedTexts } from '../../../../images/plans/planned-product.ts';
import { same } from '../../../../platform/digest.ts';
import { factsDigest, isOutdated, SYSTEM_SOURCE } from '../../../plan/sop-product-plan/index.ts';
import { type Copy, noteAdopted, usableCopy } from '../../adopted-texts.ts';
import type { Preparation, ProductDraft } from '../../record.ts';
import type { Services, Work } from '../../work.ts';
import { newCandidate } from '../listing-texts/proposals.ts';
import { fitTexts, presentRows, settledRows, skuTextFault } from '../sku-texts.ts';

/** The texts of a new plan, and what a person has to look at. */
export interface Texts {
  plan: ProductPlan;
  issues: string[];
  /** Some of them aren't in the draft yet. */
  has_new: boolean;
}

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
  const issues = scope === 'full' ? [...skus.issues, ...replacedTitle(preparation)] : skus.issues;
  if (scope === 'full') adopted.push(...sortTexts(preparation, draft, described));
  if (adopted.length > 0) noteAdopted(preparation, adopted, undefined);
  const sku_copy = settledRows(work, described);
  const plan = withSkuTexts({ ...described, ...adoptedTexts(preparation), sku_copy }, shown);
  return { plan, issues, has_new: adopted.length > 0 };
}

function skuTexts(work: Work, services: Services, proposed: ProductPlan): Omit<Texts, 'has_new'> {
  const { sku_copy_review: _, ...plan } = proposed;
  const fault = skuTextFault(work, services);
  if (fault) {
    const reason = `SKU文案没有改动：${fault}。请改好再采用`;
    const sku_copy_review: ProductPlan['sku_copy_review'] = { status: 'manual_required', reason };
    return { plan: { ...plan, sku_copy: presentRows(work), sku_copy_review }, issues: [reason] };
  }
  const { texts, repairs } = fitTexts(work, services, plan.sku_copy, { preserve_unsupported: true });
  return {
    plan: { ...plan, sku_copy: texts },
    issues: repairs.map(({ value, reason }) => `${value}：${reason}`),
  };
}

function withDescription(plan: ProductPlan, { facts }: Preparation): ProductPlan {
  if (plan.description) return plan;
  const general = confirmedFacts(facts).filter(({ matrix }) => !matrix);
  const statements = general.map(({ field, value }) => `${field}：${factText(value)}`);
  return { ...plan, description: statements.join('；') };
}

/** A typed title that no store takes gives way to the new one. The seller can still read it. */
function replacedTitle({ copy_skills }: Preparation): string[] {
  const { adopted } = copy_skills?.title ?? {};
  if (!adopted || !isSellersOwn(adopted) || isListingTitle(adopted.value)) return [];
  return [
    `你的标题“${adopted.value}”有 ${[...adopted.value].length} 个字，不能上架，已换成 ${TITLE_LENGTH} 个字的新标题`,
  ];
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
    const isKept =
      isCurrent(preparation, preparation.copy_skills?.[skill]) &&
      (skill !== 'title' || isListingTitle(entry.adopted?.value));
    const present = isKept ? entry.adopted?.value : ownText(draft, skill, entry.adopted?.value);
    const isOffered = present !== undefined && !same(present, copy.value);
    const offer: CopySkillEntry = {
      candidate: isOffered ? newCandidate(skill, [copy.value], 'candidate') : null,
      recommended: { value: copy.value },
    };
    preparation.copy_skills = { ...preparation.copy_skills, [skill]: { ...entry, ...offer } };
    if (isKept) return [];
    return isOffered ? [{ skill, value: present, source: 'manual' } as Copy] : [copy];
  });
}

function copyOf(preparation: Preparation, plan: ProductPlan, skill: CopySkill): Copy {
  return { skill, value: usableCopy(preparation, skill, plan[skill]), source: SYSTEM_SOURCE };
}

/** Whether a text stays when another one is proposed. */
export function isCurrent({ facts }: Preparation, entry: CopySkills[CopySkill]): boolean {
  const { adopted, invalidated } = entry ?? {};
  if (!adopted?.source || invalidated) return false;
  return !isOutdated(adopted, () => factsDigest(facts));
}

/** What the seller has written in the listing builder, where nobody adopts it. */
function ownText({ form }: ProductDraft, skill: CopySkill, written: unknown): string | undefined {
  const text = skill === 'title' || skill === 'description' ? (form[skill] ?? '').trim() : '';
  const isUsable = skill === 'title' ? isListingTitle(text) : text !== '';
  return isUsable && text !== written ? text : undefined;
}

function isListingTitle(title: unknown): boolean {
  return typeof title === 'string' && [...title].length === TITLE_LENGTH;
}

/** The image of a SKU follows when the SKU's text changes. */
function withSkuTexts(plan: ProductPlan, shown: PlannedSkuText[] = []): ProductPlan {
  const before = new Map(shown.map(row => [row.id, skuValues(row)]));
  const after = new Map(plan.sku_copy?.map(row => [row.id, skuValues(row)]));
  const images = plan.images?.map((image): ImageSlot => {
    const [sku = '', ...others] = image.kind === 'sku' ? image.sku_ids : [];
    const copy = after.get(sku);
    if (others.length > 0 || copy === undefined || copy === (before.get(sku) ?? copy)) return image;
    const { dependency_digest: _, ...kept } = image;
    return { ...kept, copy };
  });
  return images ? { ...plan, images } : plan;
}
