/*
 * Shows the running work, then its outcome, and nothing before the first work.
 */
import { Alert } from 'antd';
import type { PhotoWork } from './photo-work.ts';

/** What runs, and then how it has ended. */
export function WorkNotice({ running, outcome }: ReturnType<PhotoWork['state']>) {
  const notice = { className: 'materials-notice alert-line notice-below', showIcon: true };
  if (running)
    return (
      <Alert
        {...notice}
        type="info"
        title={`正在处理 ${running} 个商品的图片…`}
        description="可以先去其他页面，不会中断。"
      />
    );
  // An outcome uses the names of Alert's own props, so it can be spread as it is.
  return outcome && <Alert {...notice} {...outcome} />;
}
