import type { AdoptedCopy, CopySkill, CopyValues } from '../../../../contract/products/listing-texts.ts';
import { values } from '../../../../contract/skus/sop-sku-limits.ts';
import type { PlannedJob } from '../../open-product/index.ts';

export type Product = Pick<PlannedJob, 'form' | 'preparation'>;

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
