import { Alert, ConfigProvider, theme } from 'antd';
import zhCN from 'antd/locale/zh_CN';
import { type ReactNode, Suspense, useEffect, useMemo, useState } from 'react';
import { APP_TITLE, type AppInfo } from '../../contract/app.ts';
import { ActionFeedbackBanner } from '../kit/actions/index.ts';
import { redactSecrets } from '../kit/error-text.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { failureText } from '../kit/ui-report.ts';
import { AppShell } from './app-shell.tsx';
import { useAppearance } from './appearance/theme-provider.tsx';
import { whenIdle } from './on-demand.ts';
import './shell.css';

// An update is never offered in the first seconds.
const UpdatePanel = whenIdle(async () => (await import('./updates/update-panel.tsx')).UpdatePanel);

/** Everything on screen: the shell with its pages, and the notices that lie above them. */
export function AppRoot({ answer }: { answer: Promise<AppInfo> }) {
  const [appInfo, setAppInfo] = useState<AppInfo | null>(null);
  const [error, setError] = useState('');
  useEffect(() => {
    answer.then(setAppInfo, failure => setError(failureText(failure)));
  }, [answer]);

  return (
    <AntdSettings>
      <title>{APP_TITLE}</title>
      {error && (
        <div className="app-failure">
          <Alert
            type="error"
            showIcon
            title={redactSecrets(error)}
            description="程序没有启动成功。请关闭窗口，再重新打开程序。"
          />
        </div>
      )}
      {appInfo && (
        <RegionErrorBoundary region="工作台">
          <AppShell appInfo={appInfo} />
        </RegionErrorBoundary>
      )}
      {!error && !appInfo && <div className="app-loading" role="status" aria-label="正在启动" />}
      <RegionErrorBoundary region="操作提示">
        <ActionFeedbackBanner />
      </RegionErrorBoundary>
      <RegionErrorBoundary region="软件更新">
        <Suspense>
          <UpdatePanel />
        </Suspense>
      </RegionErrorBoundary>
    </AntdSettings>
  );
}

/** Sets language and palette for antd, in the page and in the dialogs that open outside it. */
function AntdSettings({ children }: { children: ReactNode }) {
  const appearance = useAppearance();
  const configure = useMemo(() => {
    const algorithm = appearance?.isBusiness ? theme.defaultAlgorithm : theme.darkAlgorithm;
    const look = { ...appearance?.design, algorithm };
    return (content: ReactNode) => (
      <ConfigProvider locale={zhCN} theme={look}>
        {content}
      </ConfigProvider>
    );
  }, [appearance]);
  useEffect(() => ConfigProvider.config({ holderRender: configure }), [configure]);
  return configure(children);
}
