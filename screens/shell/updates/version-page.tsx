/*
 * Shows the program's title and its version from `appInfo` in one card, and the update below it as
 * a second card, because `panel` makes `UpdatePanel` pick that over its dialog.
 */
import { APP_TITLE, type AppInfo } from '../../../contract/app.ts';
import { Card } from '../../kit/page/index.ts';
import { RobotIcon } from '../robot-icon.tsx';
import { UpdatePanel } from './update-panel.tsx';

export function VersionPage({ appInfo }: { appInfo: AppInfo }) {
  return (
    <div className="page form-page">
      <Card title="版本信息">
        <div className="version-facts">
          <RobotIcon />
          <div>
            <h4>{APP_TITLE}</h4>
            <p className="hint">把商品整理成完整的上架资料，一次发布到多家店铺</p>
          </div>
          <strong>V{appInfo.version}</strong>
        </div>
      </Card>
      <UpdatePanel panel />
    </div>
  );
}
