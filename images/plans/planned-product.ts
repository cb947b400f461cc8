import type { DraftForm, DraftSku } from '../../contract/drafts.ts';
import type { Audience, SellingPoint } from '../../contract/image-suite.ts';
import type { PreparationRecord, ProductFact, ProductPlan } from '../../contract/preparation.ts';
import type { SourceImage } from '../../contract/source-images.ts';

/** A product as it is now. Its images are planned from this. */
export interface PlannedProduct {
  /** Of the product's job. */
  id: string;
  preparation: PreparationRecord;
  /** Of the draft in the listing builder. */
  form: DraftForm;
  builder_revision: number;
  /** The photos that images may be made from. */
  sources: SourceImage[];
}

/** An audience is a guess until somebody has looked at it. Only guesses that still stand count. */
const USABLE_AUDIENCE = 'hypothesis';

export function factsOf({ preparation }: PlannedProduct): ProductFact[] {
  return preparation.facts ?? [];
}

export function skusOf({ form }: PlannedProduct): DraftSku[] {
  return form.skus ?? [];
}

export function nameOf({ preparation, form }: PlannedProduct): string {
  return preparation.name || form.title || '';
}

/** The selling points that the seller has adopted, or those of the plan. */
export function sellingPointsOf(
  { preparation }: PlannedProduct,
  plan?: Pick<ProductPlan, 'selling_points'>,
): SellingPoint[] {
  return preparation.copy_skills?.selling_points?.adopted?.value ?? plan?.selling_points ?? [];
}

/** The audiences that images may be planned for. */
export function audiencesOf(
  { preparation }: PlannedProduct,
  plan?: Pick<ProductPlan, 'audiences'>,
): Audience[] {
  const audiences = preparation.copy_skills?.audiences?.adopted?.value ?? plan?.audiences ?? [];
  return audiences.filter(
    ({ description, status }) => typeof description === 'string' && status === USABLE_AUDIENCE,
  );
}

export function descriptionOf({ preparation, form }: PlannedProduct): string {
  return preparation.copy_skills?.description?.adopted?.value ?? form.description ?? '';
}
