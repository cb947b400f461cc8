import { Card } from 'antd';
import { APP_TITLE, type AppInfo } from '../../../contract/app.ts';
import { RobotIcon } from '../robot-icon.tsx';
import { UpdatePanel } from './update-panel.tsx';
import '../settings/settings.css';

export function VersionPage({ appInfo }: { appInfo: AppInfo }) {
  return (
    <div className="settings-column">
      <Card title="版本信息" className="settings-card">
        <div className="version-facts">
          <RobotIcon />
          <div>
            <h4>{APP_TITLE}</h4>
            <p className="settings-note">把商品整理成完整的上架资料，一次发布到多家店铺</p>
          </div>
          <strong>V{appInfo.version}</strong>
        </div>
      </Card>
      <UpdatePanel panel />
    </div>
  );
}
