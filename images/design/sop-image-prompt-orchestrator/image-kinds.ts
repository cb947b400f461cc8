import type { ImageInProduction } from '../../../contract/images/planned-image.ts';

/** The kinds of images, with what each of them asks for. */
export const STRATEGIES = {
  standard_hero: '标准主图，浅色纯净背景，商品完整清晰，是画面唯一主体',
  marketing_hero: '营销主图，商品占据视觉中心，围绕一个卖点布置画面',
  detail: '详情图，按本图主题展示细节、事实与用途',
  sku: 'SKU图，准确展示本规格商品',
  /** The next two are settings. What is put into them later is drawn from its photo. */
  scene: '营销图上的一张小场景',
  background: '详情图里商品身后的背景',
} as const;
export type Strategy = keyof typeof STRATEGIES;

export function strategyFor(slot: Partial<ImageInProduction> = {}): Strategy {
  const { kind, scene_card: scene, detail_background: background } = slot;
  const type = String(slot.image_type ?? '');
  if (kind === 'sku' || type === 'sku') return 'sku';
  if (background || type === 'background') return 'background';
  if (scene || type === 'scene') return 'scene';
  if (kind === 'detail' || type.includes('detail')) return 'detail';
  if (type === 'standard_hero' || type === 'hero') return 'standard_hero';
  return 'marketing_hero';
}

/** Whether a model paints only the surroundings, without the product and without a word. */
export function isSetting(strategy: Strategy): boolean {
  return strategy === 'scene' || strategy === 'background';
}
