import type { NewProductState } from './state.ts';

/** What the seller still has to bring before the product can be created. */
export function missingParts(state: NewProductState): string[] {
  const { template, reference, link, name, imageStart, origin } = state;
  const hasLink = link.trim() !== '';
  const isDescribed = template !== null || reference !== null;
  return [
    hasLink && !reference && '读取参考商品',
    !hasLink && !isDescribed && '填好的资料模板或参考商品',
    template?.valid === false && '改好的资料模板',
    // The template mostly brings it.
    isDescribed && name.trim() === '' && '商品名称',
    imageStart === 'from_existing' && !origin && '要沿用的图片规划',
  ].filter(part => part !== false);
}
