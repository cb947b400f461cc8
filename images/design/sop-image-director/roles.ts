import type { ImageRole } from '../../../contract/images/planned-image.ts';

/** The image's name for the seller. It also reads well in "缺少…的商品事实或素材". */
export const ROLE_LABELS: Record<ImageRole, string> = {
  hero: '平台/标准主图',
  marketing_hero: '营销主图',
  benefit: '核心卖点',
  detail: '商品细节',
  material: '材质做工',
  dimensions: '商品尺寸',
  specification: '规格参数',
  usage: '使用场景',
  steps: '使用步骤',
  package: '包装清单',
  structure: '商品结构',
  compatibility: '适用对象',
  comparison: '状态对比',
  notice: '注意事项',
  sku: '规格图',
};

/** How an image of a designed suite may be made. */
export const METHODS: readonly string[] = [
  'provider_full_generation',
  'provider_full_edit',
  'source_passthrough',
];
