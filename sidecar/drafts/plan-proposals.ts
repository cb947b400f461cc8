import type { ImageSlot, SellingPoint } from '../../contract/image-suite.ts';
import { asList, isRecord, requiredText } from '../../contract/payload.ts';
import type { PlanContext, PlanOrder, PlanProposal } from '../../contract/plan-proposal.ts';
import type { ImageAnalysis, PlannedSkuText, PlanScope, ProductPlan } from '../../contract/product-plan.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { MODEL_NAME, modelProposal } from '../model-answers.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';
import { plannedTitle } from './titles.ts';

type Proposed = PlanProposal['plan'];

/** What is proposed for each part of a plan that can be asked for. */
const PARTS: Record<PlanScope, (context: PlanContext) => Proposed> = {
  full: wholePlan,
  title: context => ({ title: titleOf(context) }),
  images: context => ({ images: otherScenes(context) }),
  sku_copy: context => ({ sku_copy: skuTexts(context) }),
  spec_names: context => ({ spec_names: specNames(context) }),
};

const RULE_WORDS = {
  banned: ['全网最低'],
  illegal: [],
  scope: ['拼多多'],
  notice: '请在发布前核对文案是否符合平台规则',
};

const AUDIENCES = ['注重实用的家庭用户', '想为亲友挑选礼物的人'];
const MAIN_SCENES = ['纯色背景，商品居中', '商品在日常使用的环境里', '商品近景，突出细节'];
const DETAIL_SCENES = ['商品全貌与主要卖点', '材质和做工的细节', '规格与使用方法'];
const SKU_SCENE = '这一规格的商品，纯色背景';

const MOST_SELLING_POINTS = 6;
/** A whole text about the product is no selling point. */
const SELLING_POINT = /^[^；;\n]{1,60}$/;

/** The same request always gets the same plan. */
export async function proposePlan(order: PlanOrder, sidecar: Sidecar): Promise<PlanProposal> {
  const { id } = findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  const { context, scope = context.scope } = order;
  const part = PARTS[scope];
  if (!part) throw refuse('商品方案修改范围无效', 'invalid_payload');
  const photos = context.image_references ?? [];
  const proposal: PlanProposal = {
    plan: part(context),
    model: MODEL_NAME,
    review_issues: [],
    rule_words: RULE_WORDS,
    visual_reference_ids: photos.map(({ id }) => id),
    image_analysis: photos.length > 0 ? analysisOf(photos) : null,
    reference_review: null,
  };
  return modelProposal(proposal, sidecar, id);
}

function wholePlan(context: PlanContext): ProductPlan {
  const { name, skus } = context;
  const points = sellingPoints(context);
  const detailPoints = points.slice(MAIN_SCENES.length);
  return {
    schema_version: 1,
    direction: `围绕“${name}”的用途和规格介绍商品，只使用已确认的资料`,
    title: titleOf(context),
    description: [name, ...points.map(({ text }) => text)].join('；'),
    audiences: AUDIENCES.map(description => ({ description, status: 'hypothesis' })),
    selling_points: points,
    sku_copy: skuTexts(context),
    images: [
      ...MAIN_SCENES.map((scene, index) => image(context, 'main', index, { scene, ...shown(points[index]) })),
      ...DETAIL_SCENES.map((scene, index) =>
        image(context, 'detail', index, { scene, ...shown(detailPoints[index]) }),
      ),
      ...skus.map(({ id, value1, value2 }, index) => {
        const copy = [value1, value2].filter(Boolean).join(' / ');
        return image(context, 'sku', index, { scene: SKU_SCENE, copy, sku_ids: [id] });
      }),
    ],
  };
}

function titleOf({ name, facts, previous }: PlanContext): string {
  const present = isRecord(previous) ? String(previous.title ?? '') : '';
  return plannedTitle(
    name,
    facts.map(({ value }) => value),
    present,
  );
}

/** The name is one only when nothing else is known. */
function sellingPoints({ name, facts }: PlanContext): SellingPoint[] {
  const short = facts.filter(({ value }) => SELLING_POINT.test(value));
  const telling = short.filter(({ value }) => value !== name);
  return (telling.length > 0 ? telling : short)
    .slice(0, MOST_SELLING_POINTS)
    .map(({ id, value }) => ({ text: value, fact_ids: [id] }));
}

function skuTexts({ skus }: PlanContext): PlannedSkuText[] {
  return skus.map(({ id, value1, value2 }) => ({ id, value1, value2, fact_ids: [] }));
}

function shown(point: SellingPoint | undefined): Partial<ImageSlot> {
  return point ? { copy: point.text, fact_ids: point.fact_ids } : {};
}

function image(
  { attachments }: PlanContext,
  kind: ImageSlot['kind'],
  index: number,
  content: Partial<ImageSlot>,
): ImageSlot {
  const photo = attachments.find(({ dimensions }) => dimensions);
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

function otherScenes({ previous }: PlanContext): ImageSlot[] {
  const images = isRecord(previous) ? (asList(previous.images) as ImageSlot[]) : [];
  return images.map((image): ImageSlot => ({ ...image, scene: `${image.scene}（新）` }));
}

/** One name for each text that the SKUs have. */
function specNames({ skus, spec_type_options }: PlanContext): Proposed['spec_names'] {
  const dimensions = [
    ...(skus.some(({ value1 }) => value1) ? ['spec1'] : []),
    ...(skus.some(({ value2 }) => value2) ? ['spec2'] : []),
  ];
  const names = spec_type_options?.names ?? [];
  return dimensions.map((dimension, index) => ({ dimension, name: names[index] ?? '' }));
}

function analysisOf(photos: { id: string; data_url: string }[]): ImageAnalysis {
  const inventory = photos.map(({ id, data_url }) => {
    const bytes = Buffer.from(data_url.slice(data_url.indexOf(',') + 1), 'base64');
    return { id, sha256: bytesDigest(bytes), origin: 'upload' };
  });
  return {
    inventory,
    images: photos.map(({ id }) => ({ id, reading: '照片里是商品本身', claims: [] })),
    total: photos.length,
    read_source_count: photos.length,
    status: '已完成',
    segments: 1,
    summary: `已看过${photos.length}张商品照片`,
  };
}
