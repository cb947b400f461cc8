/*
 * Explains that the connection is missing and leads to the place where it is entered.
 */
import { Alert } from 'antd';
import { ActionButton } from './actions/index.ts';
import { connectionForm } from './connection-form.ts';
import type { Navigate } from './navigate.ts';

/** Shown instead of a list that needs the Feishu connection. */
export function SetupRequiredAlert({ navigate }: { navigate: Navigate }) {
  return (
    <Alert
      type="warning"
      showIcon
      title="还没有连接飞书"
      description="店铺与任务都保存在你的飞书多维表格里。先到设置页填写连接，再回到这里。"
      action={
        <ActionButton
          uiRole="functional"
          onClick={() => {
            // The form is marked open before the navigation starts, so the settings page need not
            // be on screen yet.
            connectionForm.change({ open: true });
            void navigate('settings');
          }}
        >
          去设置
        </ActionButton>
      }
    />
  );
}
