/*
 * Waits for the host's answer about the app and shows a loading place, a failure text or the shell
 * accordingly. The notices for actions and updates lie beside the shell rather than inside it, so
 * they are mounted whatever the answer is. Each region has its own error boundary, which keeps a
 * crash in one from taking down the others.
 */
import { Suspense, useEffect, useState } from 'react';
import { APP_TITLE, type AppInfo } from '../../contract/app.ts';
import { userErrorText } from '../kit/error-text.ts';
import { EmptyState } from '../kit/page/index.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { failureText } from '../kit/ui-report.ts';
import { AppShell } from './app-shell.tsx';
import { whenIdle } from './on-demand.ts';
import './shell.css';

/**
 * The module is imported separately from the shell. Until it has loaded, the Suspense around it
 * has no fallback and shows nothing.
 */
const ActionFeedbackBanner = whenIdle(
  async () => (await import('../kit/actions/feedback-banner.tsx')).ActionFeedbackBanner,
);
const RefusalTip = whenIdle(async () => (await import('../kit/refusal-tip.tsx')).RefusalTip);
// An update is never offered in the first seconds.
const UpdatePanel = whenIdle(async () => (await import('./updates/update-panel.tsx')).UpdatePanel);

/** Everything on screen: the shell with its pages, and the notices that lie above them. */
export function AppRoot({ answer }: { answer: Promise<AppInfo> }) {
  const [appInfo, setAppInfo] = useState<AppInfo | null>(null);
  const [error, setError] = useState('');
  useEffect(() => {
    // The rejection handler is the second argument of the same then, so a rejected answer ends as
    // text in error and not as an unhandled rejection.
    answer.then(setAppInfo, failure => setError(failureText(failure)));
  }, [answer]);

  return (
    <>
      <title>{APP_TITLE}</title>
      {error && (
        <div className="app-failure" role="alert">
          <EmptyState title={userErrorText(error)} text="软件没有启动成功。请关闭窗口，再重新打开软件。" />
        </div>
      )}
      {appInfo && (
        <RegionErrorBoundary region="工作台">
          <AppShell appInfo={appInfo} />
        </RegionErrorBoundary>
      )}
      {!error && !appInfo && <div className="app-loading" role="status" aria-label="正在启动" />}
      <RegionErrorBoundary region="操作提示">
        <Suspense>
          <ActionFeedbackBanner />
          <RefusalTip />
        </Suspense>
      </RegionErrorBoundary>
      <RegionErrorBoundary region="软件更新">
        <Suspense>
          <UpdatePanel />
        </Suspense>
      </RegionErrorBoundary>
    </>
  );
}
