import type { PhotoRole } from '../../../contract/attachments.ts';
import { isFilled } from '../../../contract/payload.ts';
import type {
  Finding,
  IntakeBilling,
  IntakeReceipt,
  IntakeSku,
  ReceiptPhoto,
} from '../../../contract/photo-recognition.ts';
import type { CheckedRequest } from './request.ts';
import { type Answered, costsOf, type SeenPhoto } from './seen-photos.ts';
import { shows, skuCandidates } from './sku-candidates.ts';

/** Smaller photos make poor listing images. In pixels. */
const SMALL = 400;

export function createReceipt(
  request: CheckedRequest,
  photos: SeenPhoto[],
  aboutPhotos: Answered[],
  aboutSkus: Answered,
): IntakeReceipt {
  const images = photos.map(({ image }) => image);
  const said = aboutSkus.answer;
  const answers = [...aboutPhotos, aboutSkus];
  const failed = answers.some(({ error }) => error !== null);
  const product = photos.filter(({ image }) => image.role_candidate.startsWith('product_'));
  const appearances = product.map(({ metadata }) => metadata.appearance);
  const relations = product.map(({ metadata }) => metadata.relations);
  return {
    schema_version: 1,
    status: 'preview',
    request_id: request.request_id,
    request_digest: request.request_digest,
    images,
    primary_candidates: images.flatMap(image =>
      image.role_candidate === 'product_primary' ? image.ref_key : [],
    ),
    image_metadata_candidates: Object.fromEntries(
      photos.map(({ image, metadata }) => [image.ref_key, metadata]),
    ),
    sku_candidates: skuCandidates(request.skus, photos, said),
    appearance: {
      status: 'pending',
      value: appearances.flatMap(({ value }) => value || []).join('；'),
      reason: firstReason(appearances),
    },
    relations: {
      status: 'pending',
      value: [...new Set(relations.flatMap(({ value }) => value))],
      reason: firstReason(relations),
    },
    model_info: answers.map(({ answer }) => answer.model_info).find(Boolean) ?? null,
    warnings: warningsAbout(photos, request.skus, failed, aboutSkus.error),
    attempts: answers.filter(({ outcome }) => outcome !== 'free').length,
    model_calls: answers.filter(({ outcome }) => outcome === 'answered').length,
    usage: said.usage ?? null,
    billing: billingOf(photos, answers, aboutSkus),
    usage_status: answers.every(({ answer }) => answer.usage) ? 'reported' : 'incomplete',
    batch_stopped: aboutPhotos.some(({ outcome }) => outcome === 'overdue'),
    failed,
    retry_required: failed,
  };
}

/** Why a value is missing. */
function firstReason(findings: Finding<string | string[]>[]): string {
  return findings.find(({ value }) => value.length === 0)?.reason ?? '';
}

function warningsAbout(
  photos: SeenPhoto[],
  skus: IntakeSku[],
  failed: boolean,
  textError: string | null,
): string[] {
  const images = photos.map(({ image }) => image);
  const has = (role: PhotoRole) => images.some(image => image.role_candidate === role);
  const isSmall = ({ dimensions: { width, height } }: ReceiptPhoto) => Math.min(width, height) < SMALL;
  const unseen = skus.filter(sku => !images.some(image => shows(image, sku)));
  const warnings = [
    photos.some(({ metadata }) => metadata.is_blurry) && '存在模糊图片，请人工核对',
    !has('product_primary') && '没有识别出商品主图，请指定一张',
    images.some(isSmall) && '存在分辨率偏小的图片，请人工核对',
    ...unseen.map(sku => `SKU“${sku.source_specification || sku.ref_key}”没有对应的图片，请人工核对`),
    new Set(images.map(({ sha256 }) => sha256)).size < images.length && '存在重复的图片，请人工核对',
    has('unused') && '存在不使用的图片，请核对用途',
    failed && '部分内容识别失败，请重新识别',
    textError,
  ];
  return [...new Set(warnings.filter(isFilled))];
}

function billingOf(photos: SeenPhoto[], answers: Answered[], aboutSkus: Answered): IntakeBilling {
  const counted = answers.filter(({ outcome }) => outcome !== 'free').map(({ answer }) => costsOf(answer));
  const known = counted.map(({ known_cost, cost }) => Number(known_cost ?? cost)).filter(Number.isFinite);
  return {
    images: photos.flatMap(({ image }) =>
      image.usage_counted ? { ref_key: image.ref_key, ...costsOf(image) } : [],
    ),
    text: { ...costsOf(aboutSkus.answer), counted: aboutSkus.outcome !== 'free' },
    request_records: counted.flatMap(({ request_records }) => request_records),
    cost_cny_known: known.reduce((sum, cost) => sum + cost, 0),
    cost_cny_unknown: counted.some(({ cost }) => cost === null),
  };
}
