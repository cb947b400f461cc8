/** The four sections of the product plan, each a page of its own. */
export const PLAN_PAGES = ['plan-basic', 'plan-copy', 'plan-images', 'plan-check'] as const;
export type PlanPage = (typeof PLAN_PAGES)[number];

export const PAGES = [
  'home',
  'stores',
  'sourcing-1688',
  'new-product',
  ...PLAN_PAGES,
  'builder',
  'tasks',
  'materials',
  'runs',
  'marketing',
  'agent',
  'commander',
  'image-prompt',
  'settings',
  'version',
] as const;
export type PageKey = (typeof PAGES)[number];

/** The names of the pages, as the menu shows them. */
export const PAGE_NAMES: Readonly<Record<PageKey, string>> = {
  home: '首页',
  stores: '店铺管理',
  'sourcing-1688': '1688选品',
  'new-product': '商品方案',
  'plan-basic': '基础资料',
  'plan-copy': '商品文案',
  'plan-images': '商品图片',
  'plan-check': '核对与采用',
  builder: '商品填写',
  tasks: '上架任务',
  materials: '素材与任务录入',
  runs: '运行记录',
  marketing: '营销方案',
  agent: 'AI助手',
  commander: 'AI助手',
  'image-prompt': '图片提示词生成器',
  settings: '设置',
  version: '版本与更新',
};
