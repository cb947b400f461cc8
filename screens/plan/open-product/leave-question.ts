import type { Question } from '../../kit/actions/ask.tsx';
import { TEXT_NAMES } from '../sections/texts/listing-text.ts';
import type { Facts, UnsavedInput } from './state.ts';

/** What the seller has typed or chosen, as its place on the page is called. */
export const INPUT_NAMES: Record<keyof UnsavedInput, string> = {
  ...TEXT_NAMES,
  attributes: '商品属性',
  new_fact: '没填完的商品事实',
  image_draft: '图片规划',
  rejected_images: '重做原因',
  acceptance: '验收说明',
  instruction: '生成要求',
  final_title: '最终标题',
  execution_policy: '上架方式',
  rule_hits: '违禁词确认',
  sale_contents: '销售内容',
  spec_names: '规格名称',
  detail_images: '详情图选择',
  marketing_image: '营销主图',
  store_styles: '店铺风格',
};

/** Asked before unsaved content is lost. It says of which product, and where the seller finds it. */
export function leaveQuestion({
  stored,
  edited,
  unsaved,
}: Pick<Facts, 'stored' | 'edited' | 'unsaved'>): Question {
  const names = Object.keys(unsaved).map(key => INPUT_NAMES[key as keyof UnsavedInput]);
  if (edited) names.unshift('刚才的修改');
  const product = stored?.preparation.name || '这个商品';
  return {
    title: '有内容还没有保存',
    content: `“${product}”还没有保存：${names.join('、')}。\n现在离开，这些内容会丢失。`,
    okText: '直接离开',
    cancelText: '留在这里',
    danger: true,
  };
}
