/*
 * Holds what the shell knows about its pages: names, icons, menu order, descriptions, and which of
 * them belong to the product plan. The names are split over two lists, one for the menu and one
 * for the sections of the plan, and `pageLabel` searches both. The two functions at the end rest
 * on PLAN_PAGES from the contract, not on the lists here.
 */
import {
  CloudSyncOutlined,
  FormOutlined,
  GiftOutlined,
  HistoryOutlined,
  HomeOutlined,
  RobotOutlined,
  SearchOutlined,
  SendOutlined,
  SettingOutlined,
  ShopOutlined,
} from '@ant-design/icons';
import type { ReactNode } from 'react';
import { type PageKey, PLAN_PAGES, type PlanPage } from '../../contract/pages.ts';

interface NavEntry {
  key: PageKey;
  label: string;
  icon: ReactNode;
}

export const RUNS_ICON = <HistoryOutlined />;
/**
 * One element serves four entries. React elements are never changed, so the same one may stand in
 * several places.
 */
const PREPARATION_ICON = <FormOutlined />;

/** All pages, in the order of the menu. The version page isn't in the menu: it has a button in the top bar. */
export const NAV_ENTRIES: readonly NavEntry[] = [
  { key: 'home', label: '首页', icon: <HomeOutlined /> },
  { key: 'stores', label: '店铺管理', icon: <ShopOutlined /> },
  { key: 'sourcing-1688', label: '1688选品', icon: <SearchOutlined /> },
  { key: 'new-product', label: '商品方案', icon: PREPARATION_ICON },
  { key: 'builder', label: '商品填写', icon: PREPARATION_ICON },
  { key: 'tasks', label: '上架任务', icon: <SendOutlined /> },
  { key: 'materials', label: '素材与任务录入', icon: PREPARATION_ICON },
  { key: 'runs', label: '运行记录', icon: RUNS_ICON },
  { key: 'marketing', label: '营销方案', icon: <GiftOutlined /> },
  { key: 'agent', label: 'AI助手', icon: <RobotOutlined /> },
  { key: 'image-prompt', label: '图片提示词生成器', icon: PREPARATION_ICON },
  { key: 'settings', label: '设置', icon: <SettingOutlined /> },
  { key: 'version', label: '版本与更新', icon: <CloudSyncOutlined /> },
];

/**
 * The sections have names but no icons of their own, which is why they aren't among NAV_ENTRIES.
 */
export const PLAN_SECTIONS: readonly { key: PlanPage; label: string }[] = [
  { key: 'plan-basic', label: '基础资料' },
  { key: 'plan-copy', label: '商品文案' },
  { key: 'plan-images', label: '商品图片' },
  { key: 'plan-check', label: '核对与采用' },
];

export const PAGE_DESCRIPTIONS: Record<PageKey, string> = {
  'new-product': '核对商品资料、文案与图片，完成后进入上架任务',
  'plan-basic': '录入商品并核对类目、属性与规格',
  'plan-copy': '查看当前商品方案的文案状态',
  'plan-images': '规划、制作并验收主图、详情图与规格图',
  'plan-check': '逐项核对方案，采用后进入商品填写',
  'image-prompt': '把商品资料整理成可直接使用的图片提示词',
  commander: '说出要做的事，由助手规划并执行',
  home: '查看运行概况与执行进度，掌握店铺上架状态',
  stores: '管理店铺分组，核对各店铺的登录状态',
  'sourcing-1688': '浏览1688货源，挑选商品并批量生成方案',
  builder: '填写商品资料，检查通过后创建上架任务',
  tasks: '批量发布商品、定时上架、智能执行，让店铺运营更高效',
  materials: '整理商品素材，录入待上架的商品任务',
  runs: '查询每次上架的结果、商品编号与失败原因',
  marketing: '配置营销方案与商品优惠，管理多店营销任务',
  agent: '说出要做的事，由助手规划并执行',
  settings: '配置连接、模型与界面颜色，管理飞书模板同步',
  version: '查看当前版本，检查并安装更新',
};

/** The name of a page for the seller. */
export function pageLabel(page: PageKey): string {
  // For example, 'plan-copy' is found among the sections and gives "商品文案", while 'new-product' is
  // found in the menu and gives "商品方案". A key in neither list gives an empty string.
  return [...PLAN_SECTIONS, ...NAV_ENTRIES].find(entry => entry.key === page)?.label ?? '';
}

/**
 * Takes null as well, which is no plan page. After a true result, TypeScript treats the value as a
 * PlanPage.
 */
export function isPlanPage(page: string | null): page is PlanPage {
  return PLAN_PAGES.some(section => section === page);
}

/** All sections of the product plan are one workspace. The seller can change between them without leaving the plan. */
export function workspaceOf(page: PageKey): string {
  // Two pages share a workspace when this gives the same text for both. A page outside the plan is
  // a workspace by itself, under its own key.
  return isPlanPage(page) ? 'plan' : page;
}
