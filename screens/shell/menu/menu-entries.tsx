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
import { type PageKey, PLAN_PAGES, type PlanPage } from '../../../contract/pages.ts';

interface NavEntry {
  key: PageKey;
  icon: ReactNode;
}

export const RUNS_ICON = <HistoryOutlined />;
const PREPARATION_ICON = <FormOutlined />;

/** All pages, in the order of the menu. The version page isn't in the menu: it has a button in the top bar. */
export const NAV_ENTRIES: readonly NavEntry[] = [
  { key: 'home', icon: <HomeOutlined /> },
  { key: 'stores', icon: <ShopOutlined /> },
  { key: 'sourcing-1688', icon: <SearchOutlined /> },
  { key: 'new-product', icon: PREPARATION_ICON },
  { key: 'builder', icon: PREPARATION_ICON },
  { key: 'tasks', icon: <SendOutlined /> },
  { key: 'materials', icon: PREPARATION_ICON },
  { key: 'runs', icon: RUNS_ICON },
  { key: 'marketing', icon: <GiftOutlined /> },
  { key: 'agent', icon: <RobotOutlined /> },
  { key: 'image-prompt', icon: PREPARATION_ICON },
  { key: 'settings', icon: <SettingOutlined /> },
  { key: 'version', icon: <CloudSyncOutlined /> },
];

export function isPlanPage(page: string | null): page is PlanPage {
  return PLAN_PAGES.some(section => section === page);
}

/** All sections of the product plan are one workspace. The seller can change between them without leaving the plan. */
export function workspaceOf(page: PageKey): string {
  return isPlanPage(page) ? 'plan' : page;
}
