import type { ProductPlan, ProductPlanRecord } from '../../../contract/products/plan.ts';
import { codedSkus } from '../../../contract/skus/codes.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';
import { canonicalDigest, same } from '../../../platform/digest.ts';
import { create } from '../../../skus/texts/sop-sku-copy/index.ts';
import { saveForm } from '../changes.ts';
import { qualificationSignature } from '../product-basics/certificates.ts';
import { optionSignature } from '../product-basics/lapsed-store-check.ts';
import { normalizedDraft, type Preparation, type ProductDraft } from '../record.ts';
import type { Services, Work } from '../work.ts';

type ProductForm = ProductDraft['form'];

/** A plan whose texts go into the draft. */
interface Filling {
  work: Work;
  services: Services;
  /** The product with its draft as it was before. */
  product: PlannedProduct;
  plan: ProductPlan;
  record: ProductPlanRecord;
}

/**
 * The draft as it was before an adoption has filled it. When the program ended right after that, the next adoption checks
 * the same draft again. Otherwise the plan's own texts would look like changes that it doesn't know.
 */
export function draftToFill({ job, draft }: Pick<Work, 'job' | 'draft'>): ProductDraft {
  const { revision, operation_plan } = job.preparation;
  const filled = operation_plan?.filled_draft;
  const isLast =
    filled?.preparation_revision === revision && filled.filled_digest === canonicalDigest(draft.form);
  return isLast ? normalizedDraft({ ...draft, form: filled.before }) : draft;
}

/** Puts the plan's texts into the draft, all in one save. Those of the SKUs can stay the seller's own. */
export async function fillDraft(
  { work, services, record, product, plan }: Filling,
  { keeps_sku_texts = false } = {},
): Promise<ProductDraft> {
  const { job, draft, persist } = work;
  async function save(form: ProductForm): Promise<ProductDraft> {
    record.filled_draft = {
      before: product.form,
      filled_digest: canonicalDigest(form),
      preparation_revision: job.preparation.revision,
    };
    await persist();
    return saveForm(services, work, form);
  }
  async function saveWithSkuTexts(): Promise<ProductDraft> {
    const engine = create<ProductDraft>({
      invoke: (_, { form }) => save(filledForm(plan, { ...draft, form: form as ProductForm })),
      hash: canonicalDigest,
      // The whole adoption is one change.
      changed() {},
      replaces: 'words',
    });
    const { token } = engine.preview(job, draft, { rows: plan.sku_copy });
    return engine.apply(job, draft, { token });
  }
  async function saveWithoutSkuTexts(): Promise<ProductDraft> {
    const form = filledForm(plan, draft);
    return same(form, draft.form) ? draft : save(form);
  }
  const saved = await (keeps_sku_texts ? saveWithoutSkuTexts() : saveWithSkuTexts());
  keepVerified(job.preparation, product.form as ProductForm, saved.form);
  return saved;
}

/** The formal check would give the SKUs the same codes. Then the draft would look changed after its plan was adopted. */
function filledForm({ title, description, sku_plan }: ProductPlan, draft: ProductDraft): ProductForm {
  const { form } = draft;
  const names = sku_plan?.dimensions.map(({ dimension, spec_name }) => [dimension, spec_name]) ?? [];
  const filled: ProductForm = {
    ...form,
    title: title || form.title,
    description: description || form.description,
    skus: codedSkus(draft),
  };
  return { ...filled, ...Object.fromEntries(names) };
}

/** The names of the specs were chosen from those of the marketplace. What was checked with the earlier names holds. */
function keepVerified(preparation: Preparation, before: ProductForm, after: ProductForm): void {
  const { options, platform_qualification: found } = preparation;
  if (options.signature === optionSignature(before)) options.signature = optionSignature(after);
  if (found?.signature === qualificationSignature(before)) found.signature = qualificationSignature(after);
}
