/*
 * Turns the keys of states, actions and parameters into the words the seller reads. Each lookup
 * tries the table of this folder first and then falls back: to the shared labels for states and
 * parameters, to the step's own title or a general phrase for steps.
 */
import type { CommanderStep } from '../../../contract/commander.ts';
import { fieldLabel, stateLabel } from '../../kit/labels.ts';

/** The states of tasks and of their steps. */
const agentPlanStateLabels: Readonly<Record<string, string>> = {
  draft: '待确认',
  confirmed: '已确认',
  scheduled: '已排期',
  running: '执行中',
  stopping: '正在停止',
  paused: '已暂停',
  failed: '失败',
  completed: '已完成',
  cancelled: '已取消',
  missed: '已错过',
  updating: '正在更新',
  pending: '待执行',
  uncertain: '待核验',
};

export function agentPlanStateLabel(state: string): string {
  return agentPlanStateLabels[state] ?? stateLabel(state);
}

/**
 * An action without an entry here is shown by its title.
 */
export const agentStepLabels: Readonly<Record<string, string>> = {
  'feishu.table.create': '新建飞书数据表',
  'feishu.table.update': '修改飞书数据表',
  'feishu.table.delete': '删除飞书数据表',
  'feishu.field.create': '新增飞书字段',
  'feishu.field.update': '修改飞书字段',
  'feishu.field.delete': '删除飞书字段',
  'feishu.record.create': '新增飞书记录',
  'feishu.record.update': '修改飞书记录',
  'feishu.record.delete': '删除飞书记录',
};

export function agentStepTitle({ action, title }: Pick<CommanderStep, 'action' | 'title'>): string {
  // For `feishu.table.create`, an empty title, the action itself and `飞书table.create` all give
  // 新建飞书数据表, whereas 建商品表 stays. `page.open` has no label: its own title is shown, or 执行步骤 if that
  // only repeats the action.
  const label = agentStepLabels[action];
  // Some titles were only made of the action.
  const isOwn = title !== '' && title !== action;
  if (label && (!isOwn || title === `飞书${action.replace('feishu.', '')}`)) return label;
  return isOwn ? title : '执行步骤';
}

/** Parameters that have another name here than in the listing records, or none there. */
const agentParamLabels: Readonly<Record<string, string>> = {
  id: '资料编号',
  store_id: '店铺',
  store_ids: '店铺',
  store_record_id: '店铺',
  task_keys: '上架任务',
  product_code: '商品编码',
  product_codes: '商品编码',
  session_id: '会话编号',
  paths: '文件位置',
  folder: '文件夹',
  categories: '类目',
  run_at: '执行时间',
  options: '处理设置',
  purpose: '用途',
  content: '内容',
  quality: '质量',
  watermark: '水印',
  group_name: '分组',
  page: '页面',
  theme: '界面配色',
};

export function paramLabel(key: string, index: number): string {
  // The table here wins over the shared one, so `id` reads 资料编号 whatever the shared labels call
  // it. The index is only passed on.
  return agentParamLabels[key] ?? fieldLabel(key, index);
}
