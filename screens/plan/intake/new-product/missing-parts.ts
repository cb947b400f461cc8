import type { NewProductState } from './state.ts';

/** What the seller still has to bring before the product can be created. */
export function missingParts(state: NewProductState): string[] {
  const { source, template, reference, name, imageStart, origin } = state;
  const needsTemplate = source === 'materials' && !template;
  return [
    source === 'reference' && !reference && '参考商品',
    needsTemplate && '填好的资料模板',
    template?.valid === false && '改好的资料模板',
    name.trim() === '' && '商品名称',
    imageStart === 'from_existing' && !origin && '要沿用的图片规划',
  ].filter(part => part !== false);
}
