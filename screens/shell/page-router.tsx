/*
 * Turns a page key and the shell's props into the page to draw. PageRouter looks the key up in
 * PAGES and calls the function it finds, which passes on the props that its page needs. HomePage
 * is imported directly, so it is there for the first drawing. The other pages drawn here go
 * through `onDemand`, which also puts their loaders on the list that `loadWhenIdle` works through.
 */
import type { ReactNode } from 'react';
import type { AppInfo } from '../../contract/app.ts';
import type { PageKey, PlanPage } from '../../contract/pages.ts';
import type { LeaveGuardSlot, Navigate, PlanHandoff } from '../kit/navigate.ts';
import { HomePage } from './home/home-page.tsx';
import { onDemand } from './on-demand.ts';
import type { Status } from './running-step.ts';

/**
 * These wrappers are made once, outside any component. Made while drawing, each would be a new
 * component type, and React would throw away the page's state every time.
 */
const BuilderPage = onDemand(async () => (await import('../builder/builder-page.tsx')).BuilderPage);
const AssistantPage = onDemand(async () => (await import('../assistant/assistant-page.tsx')).AssistantPage);
const MarketingPage = onDemand(async () => (await import('../marketing/marketing-page.tsx')).MarketingPage);
const ImagePromptPage = onDemand(
  async () => (await import('../image-prompt/image-prompt-page.tsx')).ImagePromptPage,
);
const MaterialsPage = onDemand(async () => (await import('../materials/materials-page.tsx')).MaterialsPage);
const HandoffPage = onDemand(
  async () => (await import('../planned-listing/planned-listing-page.tsx')).HandoffPage,
);
const PublishTasksPage = onDemand(async () => (await import('../tasks/tasks-page.tsx')).PublishTasksPage);
const RunRecordsPage = onDemand(async () => (await import('../runs/runs-page.tsx')).RunRecordsPage);
const Sourcing1688Page = onDemand(
  async () => (await import('../sourcing/sourcing-page.tsx')).Sourcing1688Page,
);
const ProductPlanWorkspace = onDemand(
  async () => (await import('../plan/chosen-product.tsx')).ProductPlanWorkspace,
);
const SettingsPage = onDemand(async () => (await import('./settings/settings-page.tsx')).SettingsPage);
const VersionPage = onDemand(async () => (await import('./updates/version-page.tsx')).VersionPage);

/** What each page gets from the shell. */
export interface ShellProps {
  event: Status;
  navigate: Navigate;
  leaveGuard: LeaveGuardSlot;
  appInfo: AppInfo;
  /**
   * Decides what the builder key shows: the handed-over plan, or the plain builder page when this
   * is null.
   */
  listingPlan: PlanHandoff | null;
}

/**
 * PageRouter calls these as plain functions and doesn't mount them as components. They must not
 * use hooks, since the hooks of PageRouter would then change with the page.
 */
const PAGES: Record<PageKey, (shell: ShellProps) => ReactNode> = {
  home: ({ event, navigate }) => <HomePage event={event} navigate={navigate} />,
  // The shell shows this page itself, so that a login check continues while another page is open.
  stores: () => null,
  'sourcing-1688': ({ navigate }) => <Sourcing1688Page navigate={navigate} readFirstPage={readFirstPage} />,
  'new-product': planSection('plan-basic'),
  'plan-basic': planSection('plan-basic'),
  'plan-copy': planSection('plan-copy'),
  'plan-images': planSection('plan-images'),
  'plan-check': planSection('plan-check'),
  // The plan is taken out of the props here, so BuilderPage never gets it and HandoffPage gets it
  // under the name `handoff`.
  builder: ({ listingPlan, ...shell }) =>
    listingPlan ? <HandoffPage handoff={listingPlan} {...shell} /> : <BuilderPage {...shell} />,
  tasks: ({ navigate }) => <PublishTasksPage navigate={navigate} />,
  materials: ({ navigate }) => <MaterialsPage navigate={navigate} />,
  runs: ({ navigate }) => <RunRecordsPage navigate={navigate} />,
  marketing: ({ navigate, leaveGuard }) => <MarketingPage navigate={navigate} leaveGuard={leaveGuard} />,
  agent: assistant,
  commander: assistant,
  'image-prompt': ({ leaveGuard }) => <ImagePromptPage leaveGuard={leaveGuard} />,
  settings: () => <SettingsPage />,
  version: ({ appInfo }) => <VersionPage appInfo={appInfo} />,
};

/** The page that belongs to a key; for an unknown key, the settings. */
export function PageRouter({ name, ...shell }: ShellProps & { name: PageKey }) {
  // The type promises an entry for every key, so the fallback matters only for a name that gets
  // past the type check at run time.
  return (PAGES[name] ?? PAGES.settings)(shell);
}

/**
 * Serves two keys, `agent` and `commander`, which therefore show the same page.
 */
function assistant({ navigate, leaveGuard }: ShellProps) {
  return <AssistantPage navigate={navigate} leaveGuard={leaveGuard} />;
}

/**
 * Handed to the sourcing page as a prop. The second argument of `then` covers only a failed
 * import; if the loaded function itself rejects, the caller gets that failure.
 */
function readFirstPage(plan_id: string): Promise<PlanPage> {
  return import('../plan/first-and-next-page.ts').then(
    ({ readFirstPage }) => readFirstPage(plan_id),
    // That page says itself that its code can't be loaded.
    () => 'plan-basic',
  );
}

/**
 * Makes the PAGES entry for one section. All sections draw the same component type, so React can
 * keep the workspace and its state when only `section` changes.
 */
function planSection(section: PlanPage) {
  return ({ navigate, leaveGuard }: ShellProps) => (
    <ProductPlanWorkspace section={section} navigate={navigate} leaveGuard={leaveGuard} />
  );
}
