import type { ImageDraft } from '../../contract/images/plan-draft.ts';
import type { ContentReference, ImageSlot } from '../../contract/images/planned-image.ts';
import { isRecord } from '../../contract/payload.ts';
import { keepsImages, type ProductPlan } from '../../contract/products/plan.ts';
import { depictedOf } from '../../images/design/photos/sop-source-images.ts';
import { currentPlan, isAdopted, type PlannedProduct } from '../../images/plans/planned-product.ts';
import {
  currentValues,
  isFinished,
  markDraftStale,
  reconcileDraft,
} from '../../images/plans/sop-image-workbench/index.ts';
import { canonicalDigest, textDigest } from '../../platform/digest.ts';
import { Refusal } from '../../platform/refusal.ts';

/** What planned images show of a product. When that changes, they are outdated until they are planned again. */

type Product = Pick<PlannedProduct, 'preparation' | 'form'>;

const OUTDATED = 'product_plan_image_plan_stale';
/** An adopted plan never changes by itself. */
export const IMAGES_RENEWED = '图片规划已按新资料更新，请重新采用方案，再制作图片';

const CATEGORIES = ['category1', 'category2', 'category3'] as const;

/** An image that names its sources depends on nothing else. For others, it is found out from their texts. */
type Dependencies = {
  source_refs?: Pick<ContentReference, 'kind' | 'id' | 'revision' | 'digest'>[];
  fact_ids?: string[];
  sku_ids?: string[];
  /** Positions in the list of all selling points, from 0. */
  point_indexes?: number[];
  audience_indexes?: number[];
  attribute_names?: string[];
  category_keys?: (typeof CATEGORIES)[number][];
};

/** The plan with a record of what each of its images shows now. */
export function capture(plan: ProductPlan, product: Product): ProductPlan {
  if (!plan.images) return plan;
  const digestOf = dependencyDigests(plan, product);
  const images = plan.images.map((image): ImageSlot => {
    const dependency_refs = dependenciesOf(image, plan, product);
    const dependency_digest = digestOf({ ...image, dependency_refs });
    return { ...image, dependency_refs, dependency_digest, needs_refresh: false };
  });
  return { ...plan, images };
}

/** Marks the images that are outdated. A mark goes when a change is taken back. */
export function refresh(product: PlannedProduct): void {
  const record = product.preparation.operation_plan;
  const draft = record?.image_draft;
  // One that was handed over is a record of what was ordered.
  if (draft && !isFinished(draft)) record.image_draft = markDraftStale(product, draft);
  for (const plan of [record?.proposed, record?.adopted]) {
    if (!plan?.images) continue;
    const digestOf = dependencyDigests(plan, product);
    plan.images = plan.images.map((image): ImageSlot => {
      const { dependency_digest } = image;
      return dependency_digest ? { ...image, needs_refresh: digestOf(image) !== dependency_digest } : image;
    });
  }
}

/** Fails when images of the plan are outdated. Without a plan, the one that the product follows counts. */
export function assertCurrent(product: PlannedProduct, plan?: ProductPlan): void {
  refresh(product);
  const { operation_plan: record } = product.preparation;
  const checked = plan ?? currentPlan(product);
  if (keepsImages(checked)) return;
  const { images = [] } = checked;
  const outdated = images.filter(({ needs_refresh }) => needs_refresh);
  if (outdated.length === 0) return;
  const renewed = renewedImages(product);
  const reasons = [...new Set(renewed?.refresh_failures?.map(({ reason }) => reason))];
  if (isAdopted(record) && renewed?.images.length && reasons.length === 0)
    throw new Refusal(IMAGES_RENEWED, { code: OUTDATED });
  const image_ids = [...new Set(outdated.map(({ id }) => id))];
  const message =
    reasons.length > 0
      ? `图片规划已过期，有图片不能自动更新：${reasons.join('；')}`
      : `图片计划已过期，请先重新生成受影响图片方案：${image_ids.join('、')}`;
  throw Object.assign(new Refusal(message, { code: OUTDATED }), { image_ids });
}

/** The images on which the seller works, as far as they can follow the product. Another plan wouldn't get any further. */
function renewedImages(product: PlannedProduct): ImageDraft | undefined {
  const draft = product.preparation.operation_plan?.image_draft;
  return draft && !isFinished(draft) ? reconcileDraft(product, draft) : undefined;
}

/** The digest of all that an image shows, by the image. What the images of a plan share is prepared once. */
function dependencyDigests(plan: ProductPlan, product: Product): (image: ImageSlot) => string {
  const { preparation, form } = product;
  const { facts = [], attachments = [] } = preparation;
  const { skus = [], attributes = [] } = form;
  const { points, audiences } = planCopy(plan, product);
  const currentValue = currentValues(preparation, form);
  const depicted = new Map(attachments.map(photo => [photo.asset_id || photo.id, depictedOf(photo)]));
  return image => {
    const { source_refs, ...shown }: Dependencies = image.dependency_refs ?? {};
    // This is most of it, so it isn't sorted: its keys keep their order in every copy.
    const text = textDigest(textOf(image));
    if (source_refs) {
      const sources = source_refs.map(source => {
        const { kind, id } = source;
        return [kind, id, currentValue(source), depicted.get(id)];
      });
      return canonicalDigest({ text, sources });
    }
    const { fact_ids = image.fact_ids, sku_ids = image.sku_ids } = shown;
    return canonicalDigest({
      text,
      facts: facts
        .filter(({ id }) => fact_ids?.includes(id))
        .map(({ id, field, value, status }) => [id, field, value, status]),
      skus: skus
        .filter(({ id }) => sku_ids?.includes(id))
        .map(({ id, value1, value2 }) => [id, value1, value2]),
      points: shown.point_indexes?.map(index => [index, points[index]]),
      audiences: shown.audience_indexes?.map(index => [index, audiences[index]]),
      category: shown.category_keys?.map(key => [key, form[key] ?? '']),
      attributes: shown.attribute_names?.map(name => [name, attributes.filter(own => own.name === name)]),
    });
  };
}

/** What an image depends on. What it says about that itself holds. */
function dependenciesOf(image: ImageSlot, plan: ProductPlan, product: Product): Dependencies {
  const { source_refs = [], recipe } = image;
  if (source_refs.length > 0) {
    return {
      source_refs: source_refs.map(({ kind, id, revision, digest }) => ({ kind, id, revision, digest })),
    };
  }
  const { source_refs: _, ...own }: Dependencies = image.dependency_refs ?? {};
  const { form } = product;
  const { points, audiences } = planCopy(plan, product);
  const text = textOf(image);
  const shows = (value: unknown, shortest = 1) =>
    typeof value === 'string' &&
    value.trim().length >= shortest &&
    text.includes(JSON.stringify(value).slice(1, -1));
  const shownOf = <T>(list: T[], contentOf: (entry: T) => unknown) =>
    [...list.keys()].filter(index => shows(contentOf(list[index] as T)));
  return {
    sku_ids: image.sku_ids ?? [],
    point_indexes: shownOf(points, point => point.text),
    audience_indexes: shownOf(audiences, audience => audience.description),
    // A single character is in many texts by chance.
    attribute_names: (form.attributes ?? []).filter(({ value }) => shows(value, 2)).map(({ name }) => name),
    category_keys: CATEGORIES.filter(key => shows(form[key], 2)),
    ...own,
    fact_ids: [...new Set([...(own.fact_ids ?? []), ...(image.fact_ids ?? []), ...factIdsIn(recipe)])],
  };
}

/** The selling points and audiences that a plan is made with. Those that the seller has adopted come first. */
function planCopy(plan: ProductPlan, { preparation: { copy_skills } }: Product) {
  return {
    points: copy_skills?.selling_points?.adopted?.value ?? plan.selling_points ?? [],
    audiences: copy_skills?.audiences?.adopted?.value ?? plan.audiences ?? [],
  };
}

/** All that an image says itself. */
function textOf({ copy, scene, recipe }: ImageSlot): string {
  return JSON.stringify([copy ?? '', scene ?? '', recipe ?? {}]);
}

function factIdsIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(factIdsIn);
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([key, member]) =>
    key === 'fact_id' || key === 'fact_ids' ? [member].flat().filter(isText) : factIdsIn(member),
  );
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}
