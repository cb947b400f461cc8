import { ConfigProvider, message, theme } from 'antd';
import zhCN from 'antd/locale/zh_CN.js';
import { type ReactNode, useEffect, useMemo } from 'react';
import { useAppearance } from './appearance/theme-provider.tsx';

// Below the menu, which the seller may need meanwhile.
message.config({ duration: 6, maxCount: 4, top: 84 });

const dialogs = Promise.withResolvers<void>();
/** Settles when dialogs that are opened outside of React have their language and palette. */
export const dialogsReady = dialogs.promise;

/** Sets the language and the palette of antd, for its children and for dialogs that are opened outside of React. */
export function AntdSettings({ children }: { children: ReactNode }) {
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
  useEffect(() => {
    ConfigProvider.config({ holderRender: configure });
    dialogs.resolve();
  }, [configure]);
  return configure(children);
}
