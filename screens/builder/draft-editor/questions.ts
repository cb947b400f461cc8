/*
 * Builds the texts of the draft editor's confirmation questions: constants where the wording is
 * fixed, functions where it depends on the fields or warnings at hand.
 */
import { LOW_PRICE } from '../../../contract/limits.ts';
import type { Question } from '../../kit/actions/index.ts';

/** The last save has failed, or has no answer yet. */
export const LEAVE_UNSAVED: Question = {
  title: '修改还没有保存好',
  content: '现在离开，最近的修改可能没有保存。没保存的部分，下次打开这条填写记录时可以找回。',
  okText: '直接离开',
  cancelText: '留在这里',
  danger: true,
};

/**
 * Only cancelText and danger still come from LEAVE_UNSAVED. Its content must be replaced, because
 * lost edits are offered when their draft is opened, and a deleted draft can't be.
 */
export const LEAVE_DELETED: Question = {
  ...LEAVE_UNSAVED,
  title: '这条填写记录已被删除',
  content: '只有这个页面上还有它的内容，离开后无法找回。要保留，请先点“另存为新商品”。',
  okText: '放弃内容，离开',
};

export const COPY_STORED: Question = {
  ...LEAVE_UNSAVED,
  content: '复制的商品里可能没有最近的修改。没保存的部分，下次打开原来的填写记录时可以找回。',
  okText: '直接复制',
};

export const DELETE_DRAFT: Question = {
  title: '删除本机填写记录',
  content: '仅删除此条本机填写记录，保留飞书记录、运行历史和图片文件。',
  okText: '删除本机记录',
  cancelText: '返回',
  danger: true,
};

/**
 * Fields that share a name here are listed once in the question.
 */
const FIELD_NAMES: Readonly<Record<string, string>> = {
  title: '标题',
  store_id: '目标店铺',
  store_ids: '目标店铺',
  publish_date: '发布日期',
  category1: '类目',
  category2: '类目',
  category3: '类目',
  attributes: '属性',
  spec1: '规格名称',
  spec2: '规格名称',
  skus: 'SKU',
  qualifications: '资质',
};

/** Asks whether lost edits may replace the newer content of these fields. */
export function replaceNewer(fields: string[]): Question {
  // The set merges equal names in first-seen order: category1, category2 and skus give “类目、SKU”.
  // Fields without a name collapse into one “其他资料”.
  const names = new Set(fields.map(field => FIELD_NAMES[field] ?? '其他资料'));
  return {
    title: '替换后来修改的内容？',
    content: `${[...names].join('、')}后来又改过。恢复后会换成上次离开时没来得及保存的内容，可以撤销。`,
    okText: '替换',
    cancelText: '返回',
  };
}

/** Asks for an approval of exactly these warnings. */
export function approveWarnings(warnings: string[]): Question {
  // The title counts the same list that the content shows, one warning per line.
  return {
    title: `请确认 ${warnings.length} 条预警`,
    content: `${warnings.join('\n')}\n\n请核对上述重复编码或低于${LOW_PRICE}元的价格。确认仅放行本次列出的预警，零价、负价及其他参数校验保持不变。`,
    okText: '确认预警并继续',
    cancelText: '不通过，返回修改',
    leadsAway: true,
  };
}
