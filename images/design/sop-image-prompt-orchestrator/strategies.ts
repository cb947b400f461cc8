/*
 * Sorts an image slot into one of six kinds, whose names come from the keys of the wording table,
 * so type and wording can't drift apart. An empty slot ends as marketing_hero.
 */
import type { ImageInProduction } from '../../../contract/image-suite.ts';

/** The kinds of images, with what each of them asks for. */
export const STRATEGIES = {
  standard_hero: '标准主图，浅色纯净背景，商品完整清晰，是画面唯一主体',
  marketing_hero: '营销主图，商品占据视觉中心，围绕一个卖点布置画面',
  detail: '详情图，按本图主题展示细节、事实与用途',
  sku: 'SKU图，准确展示本规格商品',
  scene: '场景图，商品处在真实的使用环境中，大小与周围物品相称',
  background: '无字详情背景，只生成环境、光线和留白，不绘制商品主体',
} as const;
export type Strategy = keyof typeof STRATEGIES;

export function strategyFor(slot: Partial<ImageInProduction> = {}): Strategy {
  const { kind, scene_card: scene, detail_background: background } = slot;
  const type = String(slot.image_type ?? '');
  if (kind === 'sku' || type === 'sku') return 'sku';
  // A background wins over a scene card when a slot has both, and either wins over the detail
  // kind.
  if (background || type === 'background') return 'background';
  if (scene || type === 'scene') return 'scene';
  if (kind === 'detail' || type.includes('detail')) return 'detail';
  if (type === 'standard_hero' || type === 'hero') return 'standard_hero';
  return 'marketing_hero';
}
