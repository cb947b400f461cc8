import type { Audience, SellingPoint } from '../../contract/images/planned-image.ts';
import type { SourceImage } from '../../contract/images/source-images.ts';
import type { DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import { COPY_SKILLS } from '../../contract/products/listing-texts.ts';
import type { ProductPlan, ProductPlanRecord } from '../../contract/products/plan.ts';
import type { PreparationRecord, ProductFact } from '../../contract/products/preparation.ts';

/** A product as it is now. Its images are planned from this. */
export interface PlannedProduct {
  /** Of the product's job. */
  id: string;
  preparation: PreparationRecord;
  /** Of the draft in the listing builder. */
  form: DraftForm;
  builder_revision: number;
  /** Of the product. SKUs without a code of their own get one that begins with it. */
  item_code: string;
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

/** What images are made from and checked against. */
export function imageData(product: PlannedProduct) {
  return { facts: factsOf(product), skus: skusOf(product), sources: product.sources };
}

export function nameOf({ preparation, form }: PlannedProduct): string {
  return preparation.name || form.title || '';
}

/** Whether production and the listing follow the plan. It has no proposal any more then. */
export function isAdopted(record: ProductPlanRecord | undefined): boolean {
  return record?.state === '已采用方案';
}

/** The plan that the seller works on beside its images. Once it was adopted, what was proposed has only its texts. */
export function currentPlan({ preparation }: Pick<PlannedProduct, 'preparation'>): ProductPlan {
  const { operation_plan: record } = preparation;
  const { proposed, adopted } = record ?? {};
  const isUnderReview = !isAdopted(record) && proposed?.images;
  return (isUnderReview ? proposed : adopted) ?? proposed ?? {};
}

/** The texts that were adopted one by one. They hold for the whole plan. */
export function adoptedTexts({ copy_skills = {} }: PreparationRecord): Partial<ProductPlan> {
  const texts = COPY_SKILLS.flatMap(skill => {
    const { adopted } = copy_skills[skill] ?? {};
    return adopted ? [[skill, structuredClone(adopted.value)]] : [];
  });
  return Object.fromEntries(texts);
}

/** Only these stand on designed images. */
export function adoptedSellingPoints({ preparation }: PlannedProduct): SellingPoint[] {
  return preparation.copy_skills?.selling_points?.adopted?.value ?? [];
}

/** As long as the seller has adopted none, those of the plan count. */
export function sellingPointsOf(product: PlannedProduct): SellingPoint[] {
  const { copy_skills } = product.preparation;
  return copy_skills?.selling_points?.adopted?.value ?? currentPlan(product).selling_points ?? [];
}

export function adoptedAudiences({ preparation }: PlannedProduct): Audience[] {
  return (preparation.copy_skills?.audiences?.adopted?.value ?? []).filter(isUsable);
}

/** As long as the seller has adopted none, those of the plan count. */
export function audiencesOf(product: PlannedProduct): Audience[] {
  const { copy_skills } = product.preparation;
  const audiences = copy_skills?.audiences?.adopted?.value ?? currentPlan(product).audiences ?? [];
  return audiences.filter(isUsable);
}

function isUsable({ description, status }: Audience): boolean {
  return typeof description === 'string' && status === USABLE_AUDIENCE;
}

export function descriptionOf({ preparation, form }: PlannedProduct): string {
  return preparation.copy_skills?.description?.adopted?.value ?? form.description ?? '';
}
