import type {
  ModelCosts,
  PhotoOrder,
  RecognizedPhoto,
  RecognizedSkus,
  SkuTextOrder,
} from '../contract/photo-recognition.ts';
import { canonicalDigest } from '../platform/digest.ts';
import { MODEL_NAME, modelAnswer } from './model-answers.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const intakeCommands = {
  'builder.product_intake_recognize': recognize,
} satisfies Answers;

const REFERENCE_NAME = /风格|参考/;
const UNIT = '件';

function recognize(
  order: PhotoOrder | SkuTextOrder,
  sidecar: Sidecar,
): Promise<RecognizedPhoto | RecognizedSkus> {
  const answer = order.mode === 'image' ? recognizePhoto(order) : recognizeSkus(order);
  return modelAnswer({ ...answer, ...costsOf(order) }, sidecar);
}

/** Only the photo's name is looked at. */
function recognizePhoto({ image: { name } }: PhotoOrder): RecognizedPhoto {
  const isReference = REFERENCE_NAME.test(name);
  return {
    role_candidate: isReference ? 'style_reference' : 'product_primary',
    confidence: 0.9,
    primary_score: 0.9,
    reason: isReference ? '文件名表明这是参考图' : '照片里是商品本身',
    sku_ref_keys: [],
    accepted: true,
    not_primary: false,
    metadata: {
      appearance: `颜色、形状和材质与照片“${name}”一致`,
      relations: ['各部分的大小比例与照片一致'],
      depicted_quantity: 1,
      depicted_unit: UNIT,
      is_blurry: false,
    },
  };
}

function recognizeSkus({ skus }: SkuTextOrder): RecognizedSkus {
  const [unit = UNIT, another] = new Set(skus.map(sku => sku.source_unit).filter(Boolean));
  return {
    sku_candidates: skus.map(({ ref_key, source_specification, source_quantity, source_unit }) => {
      return { ref_key, source_specification, source_quantity, source_unit };
    }),
    common_unit: another ? UNIT : unit,
  };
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
