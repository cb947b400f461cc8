import type { ImageSlot } from '../../contract/images/planned-image.ts';
import type { SourceImage } from '../../contract/images/source-images.ts';
import type { Draft, DraftAsset, DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import { isRecord } from '../../contract/payload.ts';
import type { ProductionModule, ProductionRequest } from '../../contract/products/orders.ts';
import { type ImageIntake, INTAKE_VALUES } from '../../contract/products/photo-recognition.ts';
import { keepsImages, type ProductPlan } from '../../contract/products/plan.ts';
import type { PreparationRecord, ProductFact } from '../../contract/products/preparation.ts';
import { withOwnCodes } from '../../contract/skus/codes.ts';
import { freezeSources } from '../../images/design/photos/sop-source-images.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { confirmedValues } from '../../skus/tables/sku-rows.ts';
import type { ProductDraft, ProductJob } from './record.ts';

type Fields = Record<string, unknown>;

/** An image with one of these words shows a price. */
const PRICE_WORDS = /售价|价格|价目|报价|单价/;

/** The images that were made for a listing. The seller can add certificates at any time. */
export function madeImages({ assets }: Pick<Draft, 'assets'>): DraftAsset[] {
  return assets.filter(({ category }) => category !== 'qualification' && category !== 'unused');
}

/** The result of a module as the draft has it. When it changes, the result has to be made or accepted again. */
export function outcome(draft: Pick<Draft, 'code' | 'form' | 'assets'>, module: ProductionModule): string {
  const { title, skus = [] } = draft.form;
  const results = {
    images: () => ({
      assets: madeImages(draft).map(({ file, ...image }) => image),
      images: skus.map(({ id, image }) => [id, image]).toSorted(),
    }),
    title: () => title,
    skus: () =>
      withOwnCodes(draft, skus).map(({ id, code, value1, value2, price, stock }) => [
        id,
        code,
        value1,
        value2,
        price,
        stock,
      ]),
  };
  return canonicalDigest(results[module]());
}

/** The state of the product that an order is good for. */
export function effectiveDigest({ accepted_digest, input_digest }: ProductionRequest): string {
  return accepted_digest ?? input_digest;
}

/** Everything that a module is made from. An order whose digest is another one is stale. */
export function moduleInputDigest(job: ProductJob, draft: ProductDraft, module: ProductionModule): string {
  const { preparation } = job;
  const { form } = draft;
  const { skus } = form;
  const { spu_codes, snapshot, mapping } = preparation.workflow ?? {};
  const isPlanned = module === 'images' && preparation.operation_plan?.adopted?.images?.length;
  const base = {
    // Planned images are marked when something that they show changes.
    ...(!isPlanned && productInput(preparation, form)),
    name: preparation.name,
    direction: preparation.direction,
  };
  const inputs = {
    title: () => ({
      brand: form.brand,
      attributes: form.attributes,
      skus: skus.map(({ value1, value2 }) => [value1, value2]).toSorted(),
    }),
    skus: () => ({
      pricing: preparation.pricing,
      source_scope: { spu_codes, snapshot, mapping },
      skus: withOwnCodes(draft, skus).map(({ image, ...sku }) => sku),
      store_overrides: form.store_overrides ?? {},
    }),
    images: () => imagesInput(preparation, skus),
  };
  return canonicalDigest({ ...base, ...inputs[module]() });
}

/** The input digests of a product that doesn't change meanwhile. None is calculated twice. */
export type InputDigests = (module: ProductionModule) => string;

export function inputDigests(job: ProductJob, draft: ProductDraft): InputDigests {
  const digests = new Map<ProductionModule, string>();
  return module => {
    const digest = digests.get(module) ?? moduleInputDigest(job, draft, module);
    digests.set(module, digest);
    return digest;
  };
}

/** Whether a result was accepted for the product as it is now, and is still in the draft. */
export function holds(request: ProductionRequest, draft: ProductDraft, digestOf: InputDigests): boolean {
  const { state, module, outcome: accepted } = request;
  return (
    state === 'completed' &&
    accepted === outcome(draft, module) &&
    effectiveDigest(request) === digestOf(module)
  );
}

/** What a photo is, for everything that is made from it. */
export function imageDigestIdentity(image: SourceImage): unknown[] {
  const { asset_id, sha256, role, sku_ids = [], depicted_quantity, depicted_unit } = image;
  const depicted = isDepicted(image) ? [depicted_quantity, depicted_unit] : [];
  return [asset_id, sha256, role, sku_ids, ...depicted];
}

/** The photos that images are made from: those of the adopted plan, else all that the product has now. */
export function plannedSources({ operation_plan, attachments = [], material_template }: PreparationRecord) {
  return (
    operation_plan?.adopted?.source_images ??
    freezeSources(attachments, undefined, material_template?.reference_bindings)
  );
}

function productInput(
  preparation: PreparationRecord,
  { category1, category2, category3 }: DraftForm,
): Fields {
  const { operation_plan, facts = [], attachments = [], source, options = {} } = preparation;
  // Those about SKUs repeat the SKUs' texts, which count themselves.
  const statements = statementsOf(facts.filter(({ matrix }) => !matrix));
  const category = [category1, category2, category3];
  const files = (all: typeof attachments) => all.map(({ id, sha256 }) => ({ id, sha256 }));
  if (operation_plan?.adopted) {
    // The seller may add other photos and certificates while images are made, and afterwards.
    const used = new Set(plannedSources(preparation).map(({ asset_id }) => asset_id));
    return {
      category,
      facts: statements,
      attachments: files(attachments.filter(({ asset_id, id }) => used.has(asset_id || id))),
    };
  }
  return {
    category,
    facts: statements,
    source,
    // What a source table says about the product is in the facts and the SKUs. The rest of it is costs.
    attachments: files(attachments.filter(({ snapshot }) => !snapshot)),
    // The rest says who has checked the store, and when. It says nothing about the product.
    recognised: options.image_intake && recognised(options.image_intake),
  };
}

/** What was recognised about the product. When the same is recognised and confirmed again, nothing changes. */
function recognised({ appearance, relations, appearance_relations, sku_candidates }: Partial<ImageIntake>) {
  const findings = [appearance, relations].map(finding => [finding?.value, finding?.confirmed === true]);
  const skus = sku_candidates?.map(candidate => [
    candidate.id,
    ...INTAKE_VALUES.map(key => {
      const found = candidate[key];
      return isRecord(found) ? found.value : found;
    }),
  ]);
  return { findings, appearance_relations, skus };
}

/** What facts say. Where they come from, and their order, changes nothing in a text or an image. */
function statementsOf(facts: ProductFact[]): unknown[] {
  return facts
    .map(({ id, field, value, status, requires, sku_ids }) => [id, field, value, status, requires, sku_ids])
    .toSorted();
}

function imagesInput(preparation: PreparationRecord, skus: DraftSku[]): Fields {
  const plan = preparation.operation_plan?.adopted;
  const images = plannedSources(preparation);
  const slots = plan?.images ?? [];
  const priced = pricedSkus(slots, skus);
  const depicted = images.some(isDepicted);
  return {
    // Nobody needs what was ordered before the seller has taken other images.
    ...(keepsImages(plan) && { kept: true }),
    ...designInput(plan),
    source_images: images.map(imageDigestIdentity),
    style_domains: images.map(({ style_domain }) => style_domain),
    ...(slots.length > 0 && { plan: slots }),
    skus: skus.toSorted(byId).map(sku => ({
      id: sku.id,
      value1: sku.value1,
      value2: sku.value2,
      ...(depicted && confirmedValues(sku)),
      ...(priced.has(sku.id) && { price: sku.price }),
    })),
  };
}

/** For what is the same in any order of the SKUs. */
function byId(a: DraftSku, b: DraftSku): number {
  return a.id < b.id ? -1 : 1;
}

/** The parts of an adopted plan that its images are designed from. */
function designInput(plan: ProductPlan | undefined): Fields {
  if (!plan) return {};
  const pick = (...keys: (keyof ProductPlan)[]) => Object.fromEntries(keys.map(key => [key, plan[key]]));
  const { image_system_version: system, image_content_version: content, count_contract } = plan;
  return {
    ...(system === 1 && { image_system_version: 1 }),
    ...(system === 2 && {
      image_system_version: 2,
      image_content_version: content ?? 3,
      ...(count_contract ? pick('count_contract', 'design_qa_version') : {}),
      ...pick('detail_plan', 'image_support', 'visual_dna', 'director', 'selling_points'),
    }),
    ...(content === 2 && {
      image_content_version: 2,
      ...pick('style_references', 'image_support', 'selling_points'),
    }),
    ...(plan.style_profiles ? pick('style_profiles') : {}),
  };
}

/** The SKUs whose price stands on an image. An image without SKUs shows all of them. */
function pricedSkus(slots: ImageSlot[], skus: DraftSku[]): Set<string> {
  const shown = slots.filter(({ copy, scene }) => PRICE_WORDS.test(`${copy ?? ''} ${scene ?? ''}`));
  return new Set(
    shown.flatMap(({ sku_ids = [] }) => (sku_ids.length > 0 ? sku_ids : skus.map(({ id }) => id))),
  );
}

function isDepicted({ depicted_quantity, depicted_unit }: SourceImage): boolean {
  return depicted_quantity !== undefined && depicted_unit !== undefined;
}
