/*
 * Writes a product plan, or one part of it, by fixed rules from the facts, SKUs and photos in the
 * order. proposePlan checks the draft's revision, gathers what the plan is written from into a
 * Subject and lets the scope choose the function in PARTS that writes. The whole plan and the
 * single parts share the functions for the title and the SKU texts, so both follow the same rules.
 * The photos are described apart from this, whatever the scope.
 */
import type { ImageSlot, SellingPoint } from '../../contract/images/planned-image.ts';
import { asList, asText, isRecord, requiredText } from '../../contract/payload.ts';
import type { ImageAnalysis, PlannedSkuText, PlanScope, ProductPlan } from '../../contract/products/plan.ts';
import type { PlanContext, PlanOrder, PlanProposal } from '../../contract/products/plan-proposal.ts';
import { bytesDigest } from '../../platform/digest.ts';
import type { CategoryBundle } from '../categories.ts';
import { MODEL_NAME, modelProposal } from '../model-answers.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { describe } from './description.ts';
import { audiences } from './likely-buyers.ts';
import { findRevision } from './records.ts';
import { sellingPoints, type ToldProduct } from './selling-points.ts';
import { plainName, plannedTitle } from './titles.ts';
import { type Wishes, wishedWords, wishesOf } from './wishes.ts';
import { isRepeated, wordsOf, wordsOfSentences } from './words-from-facts.ts';
import { ordinaryWords } from './words-in-titles.ts';

type Proposed = PlanProposal['plan'];

/** What a plan is written from. */
interface Subject extends PlanContext {
  /**
   * Read from the free text of the order. The wanted words go into the title and the selling
   * points, while the unwanted ones are filtered out in titleOf.
   */
  wishes: Wishes;
  /** Of the draft. */
  description: string;
  /**
   * Needed for the ordinary words that help to fill a title.
   */
  categories: CategoryBundle;
}

/** What is proposed for each part of a plan that can be asked for. */
const PARTS: Record<PlanScope, (subject: Subject) => Proposed> = {
  full: wholePlan,
  // Like the entries below, it returns an object with its own key alone, so the answer doesn't
  // touch other parts of the plan.
  title: subject => ({ title: titleOf(subject) }),
  images: subject => ({ images: otherScenes(subject) }),
  sku_copy: subject => ({ sku_copy: skuTexts(subject) }),
  spec_names: subject => ({ spec_names: specNames(subject) }),
};

const RULE_WORDS = {
  banned: ['全网最低'],
  illegal: [],
  scope: ['拼多多'],
  notice: '请在发布前核对文案是否符合平台规则',
};

/**
 * The number of scenes also divides the selling points: the first three go on main images and the
 * next ones on detail images. Another scene here moves that border.
 */
const MAIN_SCENES = ['纯色背景，商品居中', '商品在日常使用的环境里', '商品近景，突出细节'];
const DETAIL_SCENES = ['商品全貌与主要卖点', '材质和做工的细节', '规格与使用方法'];
const SKU_SCENE = '这一规格的商品，纯色背景';

/** What a photo shows, by its role. */
const READINGS: Record<string, string> = {
  product_primary: '商品主图，看得到整个商品',
  product_front: '商品正面',
  product_back: '商品背面',
  product_side: '商品侧面',
  product_detail: '商品细节',
  style_reference: '参考图，只参考风格，不是这款商品',
};

/** The same request always gets the same plan. */
export async function proposePlan(order: PlanOrder, sidecar: Sidecar): Promise<PlanProposal> {
  // Refuses a draft that is gone, can't be edited any more or has changed since the given
  // revision, before anything is written.
  const { id, form } = findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  // The order's own scope wins over the context's. context must stand before scope here, because
  // the default reads it.
  const { content, context, scope = context.scope } = order;
  const part = PARTS[scope];
  // The type promises an entry for each scope, but the order comes from outside and may name
  // another.
  if (!part) throw refuse('商品方案修改范围无效', 'invalid_payload');
  const photos = context.image_references ?? [];
  const { categories } = sidecar;
  // The context is spread first, so the draft's description and the wishes win over fields of the
  // same name in it.
  const subject = {
    ...context,
    wishes: wishesOf(asText(content)),
    description: form.description ?? '',
    categories,
  };
  const proposal: PlanProposal = {
    plan: part(subject),
    model: MODEL_NAME,
    review_issues: [],
    rule_words: RULE_WORDS,
    visual_reference_ids: photos.map(({ id }) => id),
    image_analysis: photos.length > 0 ? analysisOf(photos, context.attachments) : null,
    reference_review: null,
  };
  return modelProposal(proposal, sidecar, id);
}

function wholePlan(subject: Subject): ProductPlan {
  const { name, skus, facts, wishes } = subject;
  const { wanted } = wishes;
  // The texts use the plain name, while the direction below quotes the name as the seller gave it.
  const told: ToldProduct = { name: plainName(name), facts, skus, wanted };
  const points = sellingPoints(told);
  // With four points, the fourth goes on the first detail image, and the other two detail images
  // get no copy.
  const detailPoints = points.slice(MAIN_SCENES.length);
  const stressed = wanted.length > 0 ? `突出${wanted.join('、')}，` : '';
  return {
    schema_version: 1,
    direction: `围绕“${name}”的用途和规格介绍商品，${stressed}只使用已确认的资料`,
    title: titleOf(subject),
    description: describe(told),
    audiences: audiences(told),
    selling_points: points,
    sku_copy: skuTexts(subject),
    images: [
      ...MAIN_SCENES.map((scene, index) => image(subject, 'main', index, { scene, ...shown(points[index]) })),
      ...DETAIL_SCENES.map((scene, index) =>
        image(subject, 'detail', index, { scene, ...shown(detailPoints[index]) }),
      ),
      ...skus.map(({ id, value1, value2 }, index) => {
        // 白色 and 大号 give “白色 / 大号”. A missing value leaves no stray slash, so 灰色 stands alone.
        const copy = [value1, value2].filter(Boolean).join(' / ');
        return image(subject, 'sku', index, { scene: SKU_SCENE, copy, sku_ids: [id] });
      }),
    ],
  };
}

/**
 * The words come in order of weight: first the seller's wishes, then the facts, then the draft's
 * description. Unwanted words are dropped from all three, but the name itself isn't filtered. The
 * ordinary words are handed over separately.
 */
function titleOf({ name, facts, skus, previous, wishes, description, categories }: Subject): string {
  const { wanted, unwanted } = wishes;
  const words = [
    ...wishedWords(wanted),
    ...wordsOf(facts, skus),
    ...wordsOfSentences(description, skus),
  ].filter(({ text }) => !unwanted.some(word => isRepeated(word, text)));
  // The previous plan comes from the sender and may be null or have no title. Then this is an
  // empty text.
  const present = isRecord(previous) ? String(previous.title ?? '') : '';
  // A name that fills the whole title is the best one, unless the seller wants another.
  const known = wanted.length > 0 ? [present, name] : [present];
  return plannedTitle({ name, words, ordinary: ordinaryWords(name, skus, categories) }, known);
}

/**
 * The texts are the SKU's own values, so they refer to no fact.
 */
function skuTexts({ skus }: PlanContext): PlannedSkuText[] {
  return skus.map(({ id, value1, value2 }) => ({ id, value1, value2, fact_ids: [] }));
}

/**
 * Without a point it returns no keys at all, so the empty copy and fact list that image sets stay
 * in place.
 */
function shown(point: SellingPoint | undefined): Partial<ImageSlot> {
  return point ? { copy: point.text, fact_ids: point.fact_ids } : {};
}

/**
 * Builds one slot from defaults. The content is spread last, so it can replace any of them. The id
 * counts from 1 within a kind, as in main-1 or sku-2, and so is unique in the plan.
 */
function image(
  { attachments }: PlanContext,
  kind: ImageSlot['kind'],
  index: number,
  content: Partial<ImageSlot>,
): ImageSlot {
  // Other files, such as a JSON text, have no dimensions and can't be a reference.
  const photos = attachments.filter(({ dimensions }) => dimensions);
  // The photo marked as primary wins, then the first one. Without photos the reference list stays
  // empty.
  const photo = photos.find(({ role }) => role === 'product_primary') ?? photos[0];
  return {
    id: `${kind}-${index + 1}`,
    kind,
    order: index + 1,
    copy: '',
    scene: '',
    sku_ids: [],
    reference_ids: photo ? [photo.id] : [],
    fact_ids: [],
    ...(kind === 'detail' ? { width: 750, height: 1000 } : { width: 1024, height: 1024 }),
    status: 'planned',
    ...content,
  };
}

/**
 * Keeps id, copy, facts and references of the previous images and changes just the scene. Without
 * a previous plan there is nothing to change, and the list is empty.
 */
function otherScenes({ previous }: PlanContext): ImageSlot[] {
  const images = isRecord(previous) ? (asList(previous.images) as ImageSlot[]) : [];
  return images.map((image): ImageSlot => ({ ...image, scene: `${image.scene}（新）` }));
}

/** One name for each text that the SKUs have. */
function specNames({ skus, spec_type_options }: PlanContext): Proposed['spec_names'] {
  // A dimension counts as soon as one SKU has a value for it, even if the others leave it empty.
  const dimensions = [
    ...(skus.some(({ value1 }) => value1) ? ['spec1'] : []),
    ...(skus.some(({ value2 }) => value2) ? ['spec2'] : []),
  ];
  // Names are given by position: with 颜色分类, 规格 and 数量 on offer, two dimensions get the first two.
  // When the names run out, the name is empty.
  const names = spec_type_options?.names ?? [];
  return dimensions.map((dimension, index) => ({ dimension, name: names[index] ?? '' }));
}

/**
 * The reading of a photo comes from the role of its attachment. The picture itself gives only the
 * digest.
 */
function analysisOf(
  photos: { id: string; data_url: string }[],
  attachments: PlanContext['attachments'],
): ImageAnalysis {
  const roles = new Map(attachments.map(({ id, role = '' }) => [id, role]));
  const inventory = photos.map(({ id, data_url }) => {
    // Skips the data URL's head up to the comma. A text without a comma is decoded from its start,
    // since indexOf then gives -1.
    const bytes = Buffer.from(data_url.slice(data_url.indexOf(',') + 1), 'base64');
    return { id, sha256: bytesDigest(bytes), origin: 'upload' };
  });
  // A photo that isn't among the attachments, or has no known role, is called simply a product
  // photo.
  return {
    inventory,
    images: photos.map(({ id }) => ({
      id,
      reading: READINGS[roles.get(id) ?? ''] ?? '商品照片',
      claims: [],
    })),
    total: photos.length,
    read_source_count: photos.length,
    status: '已完成',
    segments: 1,
    summary: `已看过 ${photos.length} 张商品照片`,
  };
}
