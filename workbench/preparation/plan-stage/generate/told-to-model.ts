/*
 * Gathers what a model gets to see before it proposes a plan, and returns it as one order.
 * `planOrder` reads the job and the draft, picks the photos that have a use, and reads their
 * contents only when the requested scope concerns images. The same photo list feeds both the
 * attachment details and the image data, so the ids in the two agree. Photos that are too large
 * together refuse the whole order.
 */
import { isComplaint } from '../../../../contract/products/buyer-complaints.ts';
import { confirmedFacts } from '../../../../contract/products/confirmed-facts.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import type { PlanContext, PlanFacts, PlanOrder } from '../../../../contract/products/plan-proposal.ts';
import { photoForModels } from '../../../../platform/photo.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { offeredSkus } from '../../../plan/plan-hashes.ts';
import { lawRuleWords } from '../../../plan/sop-product-plan/index.ts';
import { photosOf, readAttachedPhoto } from '../../files/photos-for-images.ts';
import { plannedProduct } from '../../planned-images.ts';
import type { Services, Work } from '../../work.ts';
import { concernsImages, type GenerationRequest, specRules } from './generation-request.ts';

/** The photos are sent together, in one message. Base64 has four characters for three bytes. */
const MOST_CHARACTERS = (100 * 1024 * 1024 * 4) / 3;

/** All that a model is told to propose a plan. */
export async function planOrder(
  { job, draft }: Work,
  { root }: Services,
  request: GenerationRequest,
  previous: ProductPlan | undefined,
): Promise<PlanOrder> {
  const { preparation, builder_id: id } = job;
  const { name, source, material_template, category_rules, sku_copy } = preparation;
  const { scope, content, model_id } = request;
  const { attributes } = draft.form;
  const facts = confirmedFacts(preparation.facts);
  const photos = usablePhotos(job, draft);
  // For `sku_copy` the model sees only the SKU texts of the plan before. Other scopes get that
  // whole plan, or null if there is none.
  const context: PlanContext & PlanFacts = {
    scope,
    reference_strategy: preparation.reference_strategy ?? 'optimized',
    name,
    source,
    facts,
    competitor_reference: competitorOf(preparation),
    reference_bindings: material_template?.reference_bindings ?? [],
    attachments: photos.map(
      ({ asset_id: id, name, dimensions, role }): PlanContext['attachments'][number] => ({
        id,
        name,
        dimensions,
        role,
      }),
    ),
    image_references: concernsImages(scope) ? await readPhotos(root, job.id, photos) : [],
    previous:
      scope === 'sku_copy' ? ({ sku_copy: previous?.sku_copy } satisfies ProductPlan) : (previous ?? null),
    originals: sku_copy?.originals ?? null,
    platform: category_rules?.platform ?? null,
    category_rules: category_rules ?? null,
    spec_type_options: specRules(request, draft) as PlanFacts['spec_type_options'],
    attributes,
    skus: offeredSkus(draft.form),
    allowed_selling_points: facts.map(({ id, field, value }) => ({ id, field, value })),
    prohibited_claims: lawRuleWords(),
  };
  return {
    id,
    revision: draft.revision,
    ...(model_id && ({ model_id } satisfies Partial<PlanOrder>)),
    content,
    context,
  };
}

/** The model takes every tag of these reviews for a complaint, and most tags of a page are praise. */
function competitorOf({ product_reference: reference }: Work['job']['preparation']): object | null {
  if (!reference?.negative_reviews) return reference ?? null;
  const { negative_reviews: reviews } = reference;
  // The filter works on a copy, so the job's own record keeps all its tags.
  return { ...reference, negative_reviews: { ...reviews, tags: reviews.tags.filter(isComplaint) } };
}

/** Planned images can only be made from these. Some show the product, others only a style. */
function usablePhotos(job: Work['job'], draft: Work['draft']) {
  // The role comes from the planned product and replaces any role on the attached photo. A photo
  // that the planned product doesn't list has no role here and drops out just like an unused one.
  const roles = new Map(plannedProduct(job, draft).sources.map(({ id, role }) => [id, role]));
  return photosOf(job.preparation).flatMap(photo => {
    const role = roles.get(photo.asset_id);
    return role && role !== 'unused' ? { ...photo, role } : [];
  });
}

/** The photos as data URLs. */
async function readPhotos(root: string, jobId: string, photos: ReturnType<typeof usablePhotos>) {
  const references: { id: string; data_url: string }[] = [];
  let length = 0;
  // One after the other, because a decoded photo needs much memory.
  for (const photo of photos) {
    const { bytes, mime } = await photoForModels(await readAttachedPhoto(root, jobId, photo));
    const data_url = `data:${mime};base64,${bytes.toString('base64')}`;
    length += data_url.length;
    // The sum counts characters of the data URLs, and the check comes before the photo is added.
    // With photos of 3 MB each, one takes 4,194,304 characters: 33 of them fit, and the 34th
    // brings the sum to about 142.6 million, over the limit of about 139.8 million. Then nothing
    // is sent, instead of a plan being proposed from some of the photos.
    if (length > MOST_CHARACTERS)
      throw refuse('商品照片合计超过 100 MB，请在“基础资料”把一些照片的用途改为“不用这张”，再生成方案');
    references.push({ id: photo.asset_id, data_url });
  }
  return references;
}
