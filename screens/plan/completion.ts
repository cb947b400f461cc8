import type { AdoptedCopy, CopySkill, CopyValues } from '../../contract/products/copy-skills.ts';
import type { RuleHit } from '../../contract/products/forbidden-words.ts';
import type { PlanStage } from '../../contract/products/plan.ts';
import { sellerText } from '../../contract/seller-texts.ts';
import { values } from '../../contract/skus/sop-sku-limits.ts';
import type { PlannedJob } from './open-product/index.ts';

/** How far a product's plan is, and what the seller does next. */
export interface PlanSummary {
  basic: PlanStage;
  copy: PlanStage;
  image: PlanStage;
  /** The plan can be adopted. */
  canComplete: boolean;
  /** Enough for a listing that the seller completes by hand. */
  canCreateTask: boolean;
  /** What still has to be done, in the order of the sections. */
  issues: string[];
}

type Product = Pick<PlannedJob, 'form' | 'preparation'>;

/** The host judges the plan with each read, so the page and the host never disagree. */
export function planCompletion({ preparation }: Pick<Product, 'preparation'>): PlanSummary {
  const summary = preparation.product_plan_completion;
  const { basic = '未开始', copy = '未开始', image = '未开始' } = summary ?? {};
  return {
    basic,
    copy,
    image,
    canComplete: summary?.can_complete ?? false,
    canCreateTask: summary?.can_create_task ?? false,
    issues: (summary?.blocking_items ?? []).map(sellerText),
  };
}

/** The law forbids the word. Other words are only advised against. */
export function isBlockingRuleHit({ severity }: Pick<RuleHit, 'severity'>): boolean {
  return severity === 'blocking';
}

/** The text that the seller has decided on, or that the program has adopted for them. */
export function adoptedCopySkill<Skill extends CopySkill>(
  skill: Skill,
  { preparation }: Pick<Product, 'preparation'>,
): AdoptedCopy<Skill> | undefined {
  return (preparation.copy_skills?.[skill]?.adopted ?? undefined) as AdoptedCopy<Skill> | undefined;
}

/** What the listing says as things stand: the adopted text, else the proposed one, else the draft's. */
export function currentCopyValue<Skill extends CopySkill>(skill: Skill, product: Product): CopyValues[Skill] {
  const { form, preparation } = product;
  const adopted = adoptedCopySkill(skill, product)?.value;
  const proposed = preparation.operation_plan?.proposed?.[skill] as CopyValues[Skill] | undefined;
  return (adopted || proposed || draftCopy(form)[skill]) as CopyValues[Skill];
}

/** Selling points and audiences have no place in a draft. */
function draftCopy(form: Product['form']): CopyValues {
  return {
    title: form.title ?? '',
    description: form.description ?? '',
    sku_copy: values(form).map(row => ({ ...row, fact_ids: [] })),
    selling_points: [],
    audiences: [],
  };
}
