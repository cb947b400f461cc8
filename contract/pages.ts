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
