/*
 * Joins navigation, task status and host events into the frame that surrounds the pages.
 * useNavigation supplies the page to draw, and the status is folded from host events and handed to
 * the top bar, the progress bar and the router. Requests to open a page arrive as window events
 * and end in navigate, whether they come from a feedback link or from the host. Some parts stay
 * mounted across page changes, while the router is keyed by workspace, so sections of one
 * workspace share an instance.
 */
import { Suspense, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { AppInfo } from '../../contract/app.ts';
import { setActionPage } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { LoadingState } from '../kit/page/index.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import { fireWindowEvent, onWindowEvent } from '../kit/window-events.ts';
import { keepMissedOpening } from '../plan/new-product-dialog/openings.ts';
import { CommanderUiBridge } from './commander/commander-bridge.tsx';
import { useConflictDialogs } from './conflicts/use-conflict-dialogs.ts';
import { isPlanPage, NAV_ENTRIES, workspaceOf } from './menu/menu-entries.tsx';
import { NavigationBar } from './menu/navigation-bar.tsx';
import { onDemand, whenIdle } from './on-demand.ts';
import { PageRouter } from './page-router.tsx';
import { IDLE_STATUS, nextStatus } from './running-step.ts';
import { TopBar } from './top-bar/top-bar.tsx';
import { useCloseGuard } from './use-close-guard.ts';
import { useCollectedOffers } from './use-collected-offers.ts';
import { useNavigation } from './use-navigation.ts';

// Rarely has anything to show.
const FeishuTemplatePanel = whenIdle(
  async () => (await import('./settings/feishu-template-panel.tsx')).FeishuTemplatePanel,
);
const ProductPlanDialog = whenIdle(
  async () => (await import('../plan/new-product-dialog/index.tsx')).ProductPlanDialog,
);
/**
 * Loaded when it is first drawn, which storesVisited puts off until the seller goes to the stores
 * page.
 */
const StoresPage = onDemand(async () => (await import('../stores/stores-page.tsx')).StoresPage);

/** The frame around every page. */
export function AppShell({ appInfo }: { appInfo: AppInfo }) {
  // Here page is where the seller is heading and shownPage is what is drawn. While the two differ,
  // the main element is marked as busy.
  const { page, shownPage, planHandoff, leaveGuard, navigate } = useNavigation();
  const status = useStatus();
  useCloseGuard();
  useConflictDialogs();
  useFeedbackTargets(navigate);
  // The effect returns the function that ends the subscription, so React unsubscribes on
  // unmounting. The empty list is enough because openWantedPlans uses nothing from the render.
  useEffect(openWantedPlans, []);
  useEffect(keepMissedOpening, []);

  const [storesVisited, setStoresVisited] = useState(false);
  // Setting state during the render makes React repeat it at once, before the children are drawn,
  // so the stores page appears without an extra pass. The check of storesVisited prevents an
  // endless loop, and the flag is never set back, which keeps the page mounted but hidden
  // afterwards.
  if (shownPage === 'stores' && !storesVisited) setStoresVisited(true);
  useCollectedOffers(shownPage, navigate);
  const content = useRef<HTMLElement>(null);
  // Runs before the browser paints, so a new page is never seen at the scroll position of the last
  // one. The page for actions is set in the same step, before the seller can click on anything.
  useLayoutEffect(() => {
    setActionPage(shownPage);
    content.current?.scrollTo(0, 0);
  }, [shownPage]);

  return (
    <div className="app-shell">
      <a className="skip-link" href="#page-content">
        跳到页面内容
      </a>
      <TopBar page={shownPage} appInfo={appInfo} status={status} navigate={navigate} />
      <NavigationBar page={page} shownPage={shownPage} navigate={navigate} />
      <progress
        className="progress status-progress"
        aria-label="当前任务进度"
        max={100}
        value={status.progress}
      />
      <main
        ref={content}
        id="page-content"
        className={`content page-${shownPage}${isPlanPage(shownPage) ? ' page-new-product' : ''}`}
        data-action-page={shownPage}
        aria-busy={shownPage !== page}
      >
        {/* These three, and the stores page after its first visit, stay mounted when the page changes. */}
        <CommanderUiBridge navigate={navigate} />
        <RegionErrorBoundary region="商品方案弹窗">
          <Suspense>
            <ProductPlanDialog navigate={navigate} />
          </Suspense>
        </RegionErrorBoundary>
        {shownPage !== 'agent' && (
          <RegionErrorBoundary region="飞书模板">
            <Suspense fallback={shownPage === 'settings' && <div className="feishu-cards-place" />}>
              <FeishuTemplatePanel expanded={shownPage === 'settings'} navigate={navigate} />
            </Suspense>
          </RegionErrorBoundary>
        )}
        <Suspense fallback={PAGE_LOADING}>
          {storesVisited && (
            <div hidden={shownPage !== 'stores'}>
              <RegionErrorBoundary region="店铺管理">
                <StoresPage navigate={navigate} shown={shownPage === 'stores'} />
              </RegionErrorBoundary>
            </div>
          )}
        </Suspense>
        <Suspense fallback={PAGE_LOADING}>
          <RegionErrorBoundary region={shownPage} resetKey={shownPage}>
            <PageRouter
              key={workspaceOf(shownPage)}
              name={shownPage}
              event={status}
              navigate={navigate}
              leaveGuard={leaveGuard}
              appInfo={appInfo}
              listingPlan={planHandoff}
            />
          </RegionErrorBoundary>
        </Suspense>
      </main>
    </div>
  );
}

const PAGE_LOADING = (
  <section className="panel appears-late">
    <LoadingState text="正在打开页面…" />
  </section>
);

/** The step that runs now. */
function useStatus() {
  // Each event is applied to the newest status through the updater form. Two events that arrive
  // before a render are therefore folded one after the other, and neither is lost.
  const [status, setStatus] = useState(IDLE_STATUS);
  useEffect(() => window.listingApp.onEvent(event => setStatus(current => nextStatus(current, event))), []);
  return status;
}

/** In a question of the host, the seller has chosen to see a plan. Meanwhile, they may have come to any page. */
function openWantedPlans() {
  // Returns the unsubscribe function, which the effect in AppShell uses as its cleanup.
  return window.listingApp.onEvent(({ type, plan_id }) => {
    if (type !== 'sourcing1688.plan_open') return;
    // This does not navigate by itself. The listener in useFeedbackTargets stores the plan and
    // opens the page, so host events and feedback links take the same path.
    fireWindowEvent('action-feedback-open', { page: 'sop', id: String(plan_id) });
    // Another plan may be open.
    fireWindowEvent('plan-list-changed');
  });
}

/** Opens the page of an action when the seller clicks on the link in its feedback. */
function useFeedbackTargets(navigate: Navigate) {
  useEffect(
    () =>
      onWindowEvent('action-feedback-open', ({ page, id }) => {
        // Feedback calls the plan page "sop", while its key in the menu is "new-product". Other
        // names are looked up as they are.
        const wanted = page === 'sop' ? 'new-product' : page;
        const entry = NAV_ENTRIES.find(({ key }) => key === wanted);
        // A page without a menu entry is ignored, so an unknown name leaves the seller where they
        // are.
        if (!entry) return;
        // The selection is written before navigate is called, so that the plan page finds the
        // wanted plan when it opens. Without an id, the earlier selection stays.
        if (entry.key === 'new-product' && id) writeStored(SELECTED_PLAN, id);
        void navigate(entry.key);
      }),
    [navigate],
  );
}
