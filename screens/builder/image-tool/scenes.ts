import type { ImageScene, PatternKind, SingleImageCategory } from '../../../contract/images/single-image.ts';

interface Choice<V> {
  value: V;
  label: string;
}

/** What a new image can show. The first one needs no choice. */
export const builderImageScenes: Choice<ImageScene>[] = [
  { value: 'white_bg_product', label: '白底商品图' },
  { value: 'scene_background', label: '使用场景图' },
  { value: 'marketing_poster', label: '营销海报（详情页）' },
  { value: 'sku_pattern', label: 'SKU图案/包装/logo/纹理' },
  { value: 'video_ad', label: '短视频脚本' },
];

export const builderPatternKinds: Choice<PatternKind>[] = [
  { value: 'pattern', label: '图案' },
  { value: 'packaging', label: '包装' },
  { value: 'logo', label: 'logo' },
  { value: 'texture', label: '纹理' },
];

/** Where a new image will stand. */
export const PLACES: Choice<SingleImageCategory>[] = [
  { value: 'main', label: '放进主图' },
  { value: 'detail', label: '放进详情图' },
];
