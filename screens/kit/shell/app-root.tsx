import { Alert, ConfigProvider, theme } from 'antd';
import zhCN from 'antd/locale/zh_CN';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { APP_TITLE, type AppInfo } from '../../../contract/app.ts';
import { ActionFeedbackBanner } from '../actions/index.ts';
import { useAppearance } from '../appearance/theme-provider.tsx';
import { invokeCommand } from '../command.ts';
import { RegionErrorBoundary } from '../region-boundary.tsx';
import { AppShell } from './app-shell.tsx';

/** Everything on screen: the shell once the program has said what it is, and what lies above every page. */
export function AppRoot() {
  const [appInfo, setAppInfo] = useState<AppInfo | null>(null);
  const [error, setError] = useState('');
  useEffect(() => {
    invokeCommand('app.info').then(setAppInfo, (failure: Error) => setError(failure.message));
  }, []);

  return (
    <KitConfiguration>
      <title>{APP_TITLE}</title>
      {error && <Alert className="app-failure" type="error" showIcon title={error} />}
      {appInfo && <AppShell appInfo={appInfo} />}
      {!error && !appInfo && <div className="app-loading" role="status" aria-label="正在启动" />}
      <RegionErrorBoundary region="操作提示">
        <ActionFeedbackBanner />
      </RegionErrorBoundary>
    </KitConfiguration>
  );
}

/** Gives the control kit its language and the palette, in the page and in the dialogs that open outside it. */
function KitConfiguration({ children }: { children: ReactNode }) {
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
