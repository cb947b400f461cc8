import type { ImageKind, ImageSlot } from '../../contract/images/planned-image.ts';
import { usualSize } from '../../contract/images/sizes.ts';
import { MOST_DETAILS } from '../../contract/limits.ts';
import { skuValues } from '../../contract/products/confirmed-facts.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { refuse } from '../../platform/refusal.ts';
import { sourceImages } from '../design/photos/sop-source-images.ts';
import type { ConnectorSlot } from './plan-fields.ts';

/** What a local program may choose for images that nobody has planned. */
export interface TemplateWish {
  /** Photos that show a style. */
  reference_ids?: string[];
  detail_count?: number;
}

/** What the main images of a product show when nobody has planned them. Its detail images go through the same subjects. */
const USUAL_SUBJECTS = [
  '产品主体',
  '主要卖点',
  '使用场景',
  '细节特写',
  '材质做工',
  '尺寸规格',
  '功能展示',
  '包装内容',
  '卖点组合',
  '商品信息汇总',
];

/** Ten main images, the wanted number of detail images, and one for each SKU. */
export function usualImages(
  input: ProductionInput,
  { reference_ids = [], detail_count }: TemplateWish,
): ImageSlot[] {
  const photos = sourceImages(input).map(({ asset_id }) => asset_id);
  if (!Array.isArray(reference_ids) || !reference_ids.every(id => photos.includes(id)))
    throw refuse('所选的参考图不在商品照片里，请重新选择', 400);
  if (!Number.isSafeInteger(detail_count) || Number(detail_count) < 1 || Number(detail_count) > MOST_DETAILS)
    throw refuse(`请选择详情图数量，1 至 ${MOST_DETAILS} 张`, 400);
  const image = (kind: ImageKind, index: number, scene: string): ImageSlot => ({
    id: `${kind}-${index + 1}`,
    kind,
    order: index + 1,
    label: scene,
    scene,
    copy: '',
    sku_ids: [],
    fact_ids: [],
    reference_ids,
    ...usualSize(kind),
  });
  const subjects = [...USUAL_SUBJECTS, ...USUAL_SUBJECTS.map(subject => `${subject}，换一个角度`)];
  const details = subjects.slice(0, detail_count).map((subject, index) => image('detail', index, subject));
  const skus = input.form?.skus?.map(
    (sku, index): ImageSlot => ({ ...image('sku', index, skuValues(sku)), sku_ids: [sku.id] }),
  );
  return [
    ...USUAL_SUBJECTS.map((subject, index) => image('main', index, subject)),
    ...details,
    ...(skus ?? []),
  ];
}

/** What was chosen for images that nobody has planned. */
export function usualWish(slots: Pick<ConnectorSlot, 'kind' | 'reference_ids'>[]): TemplateWish {
  const detail_count = slots.filter(({ kind }) => kind === 'detail').length;
  return { reference_ids: slots[0]?.reference_ids, detail_count };
}
