import { skusByImageNames } from '../contract/images/sku-images-by-name.ts';
import type {
  IntakeSku,
  ModelCosts,
  PhotoOrder,
  RecognizedPhoto,
  RecognizedSkus,
  SkuTextOrder,
} from '../contract/products/photo-recognition.ts';
import type { PhotoRole } from '../contract/products/photo-roles.ts';
import { MEASURE } from '../contract/products/private-facts.ts';
import { canonicalDigest } from '../platform/digest.ts';
import { MODEL_NAME, modelAnswer } from './model-answers.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const intakeCommands = {
  'builder.product_intake_recognize': recognize,
} satisfies Answers;

/** What sellers call their photos, in Chinese or in pinyin, with what such a photo shows. The first one that fits counts. */
const NAMED_ROLES: [names: RegExp, role: PhotoRole, shown: string][] = [
  [/风格|参考/, 'style_reference', '文件名表明这是参考图'],
  [/资质|证书|证明|检测|检验|质检|报告|授权|执照/, 'qualification', '文件名表明这是资质图'],
  [/不用|不使用|作废/, 'unused', '文件名表明这张不使用'],
  [/背面|反面|后面|背部|beimian/i, 'product_back', '照片里是商品背面'],
  [/侧面|侧边|cemian/i, 'product_side', '照片里是商品侧面'],
  [/细节|详情|特写|近照|近景|局部|xijie|xiangqing/i, 'product_detail', '照片里是商品细节'],
];

/** How well a photo shows the whole product. The best one becomes the main photo. */
const MAIN_SCORES: [names: RegExp, score: number][] = [
  [/主图|首图|封面|zhutu/i, 0.99],
  [/正面|全貌|白底|zhengmian/i, 0.95],
];
const USUAL_SCORE = 0.9;
/** It shows only one of them. */
const SKU_SCORE = 0.8;

const UNIT = '件';
/** "蓝色 2条" and "3双装", but neither "1.5米" nor "4件套". */
const COUNTED = new RegExp(`(?:^|[\\s/，,])([1-9]\\d{0,2})\\s?(${MEASURE})装?$`);

function recognize(
  order: PhotoOrder | SkuTextOrder,
  sidecar: Sidecar,
): Promise<RecognizedPhoto | RecognizedSkus> {
  const answer = order.mode === 'image' ? recognizePhoto(order) : recognizeSkus(order);
  return modelAnswer({ ...answer, ...costsOf(order) }, sidecar);
}

/** Only the photo's name is looked at. */
function recognizePhoto({ image: { name }, skus }: PhotoOrder): RecognizedPhoto {
  const [, role = 'product_primary', reason = '照片里是商品本身'] =
    NAMED_ROLES.find(([names]) => names.test(name)) ?? [];
  return {
    role_candidate: role,
    confidence: 0.9,
    primary_score: MAIN_SCORES.find(([names]) => names.test(name))?.[1] ?? usualScore(name, skus),
    reason,
    sku_ref_keys: [],
    accepted: true,
    not_primary: false,
    metadata: {
      appearance: `颜色、形状和材质与照片“${name}”一致`,
      relations: ['各部分的大小比例与照片一致'],
      depicted_quantity: 1,
      depicted_unit: unitOf(skus),
      is_blurry: false,
    },
  };
}

function usualScore(name: string, skus: IntakeSku[]): number {
  const named = skus.map(({ source_specification }) => ({ value1: source_specification, value2: '' }));
  const isOfSku = skusByImageNames(named, [name], name => [name]).some(({ suggested }) => suggested);
  return isOfSku ? SKU_SCORE : USUAL_SCORE;
}

function recognizeSkus({ skus }: SkuTextOrder): RecognizedSkus {
  return {
    sku_candidates: skus.map(counted).map(sku => {
      const { ref_key, source_specification, source_quantity, source_unit } = sku;
      return { ref_key, source_specification, source_quantity, source_unit };
    }),
    common_unit: unitOf(skus),
  };
}

/** The SKU with what its own words say of its quantity, when nobody has told it otherwise. */
function counted(sku: IntakeSku): IntakeSku {
  const [, quantity, unit = ''] = COUNTED.exec(sku.source_specification) ?? [];
  if (!quantity || sku.source_quantity !== null || !['', unit].includes(sku.source_unit)) return sku;
  return { ...sku, source_quantity: Number(quantity), source_unit: unit };
}

function unitOf(skus: IntakeSku[]): string {
  const [unit = UNIT, another] = new Set(skus.map(sku => counted(sku).source_unit).filter(Boolean));
  return another ? UNIT : unit;
}

function costsOf(order: PhotoOrder | SkuTextOrder): ModelCosts {
  return {
    usage: { input_tokens: 0, output_tokens: 0 },
    cost: 0,
    known_cost: 0,
    usage_complete: true,
    request_records: [{ id: `local-${canonicalDigest(order).slice(0, 16)}`, status: 'completed' }],
    model_info: { name: MODEL_NAME },
  };
}
