/*
 * Shows the state of the software update and lets the seller check, download, install and leave
 * maintenance. The buttons send their command through run, while the phase and the maintenance
 * state arrive through useUpdates. The phase decides which buttons are there.
 */
import { CloudDownloadOutlined, LogoutOutlined, RocketOutlined, SyncOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useEffect, useState } from 'react';
import type { UpdatePhase } from '../../../contract/updates.ts';
import { ActionButton, ActionModal } from '../../kit/actions/index.ts';
import { Card } from '../../kit/page/index.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { PHASE_TEXTS } from './phase-texts.ts';
import { ReleaseNotes, UpdateError, UpdateProgress } from './update-facts.tsx';
import {
  askUpdater,
  finishMaintenance,
  readMaintenance,
  readUpdate,
  type UpdateCommand,
  useUpdates,
} from './update-state.ts';

/**
 * Shared by the button and the dialog, so that the seller confirms the same words they clicked.
 */
const INSTALL = '退出并安装';

/** In these phases there is nothing to check. */
const OCCUPIED: readonly UpdatePhase[] = ['checking', 'downloading', 'installing'];

export function UpdateCard() {
  const { update, maintenance } = useUpdates();
  const { phase, version } = update;
  // The command whose answer is still awaited. It makes the button show loading from the click on,
  // before the phase has changed.
  const [asked, setAsked] = useState<UpdateCommand | null>(null);

  // Runs once, when the card appears. The answers aren't used here, because the card takes both
  // states from useUpdates.
  useEffect(() => {
    void readUpdate();
    void readMaintenance();
  }, []);

  // A failure is handed to tellFailure, so the line after the await clears the command in that
  // case too. Otherwise the button would go on loading.
  async function run(command: UpdateCommand) {
    setAsked(command);
    await askUpdater(command).catch(tellFailure);
    setAsked(null);
  }

  // Installing is the only update command that asks first, because it ends the program and unsaved
  // input would be lost.
  const confirmInstall = () =>
    ActionModal.confirm({
      title: '退出软件并安装更新',
      content: '进行中的工作结束后，软件会自动退出并开始安装，装好后重新打开。请先保存正在填写的内容。',
      okText: INSTALL,
      // The dialog closes at once. The card shows the progress.
      onOk: () => void run('updates.install'),
    });

  // The text in the card joins phase and version: “available” with 1.2.0 gives “有新版本可用 · V1.2.0”.
  // Without a version, the second part is left out.
  return (
    <Card
      title="软件更新"
      actions={
        <>
          <ActionButton
            size="small"
            icon={<SyncOutlined />}
            loading={phase === 'checking' || asked === 'updates.check'}
            disabled={OCCUPIED.includes(phase)}
            disabledReason={`${PHASE_TEXTS[phase]}，请稍候`}
            onClick={() => void run('updates.check')}
          >
            检查更新
          </ActionButton>
          {phase === 'available' && (
            <ActionButton
              size="small"
              uiRole="primary"
              type="primary"
              icon={<CloudDownloadOutlined />}
              loading={asked === 'updates.download'}
              onClick={() => void run('updates.download')}
            >
              下载更新
            </ActionButton>
          )}
          {phase === 'downloaded' && (
            <ActionButton
              size="small"
              uiRole="functional"
              type="primary"
              icon={<RocketOutlined />}
              loading={asked === 'updates.install'}
              onClick={() => void confirmInstall()}
            >
              {asked === 'updates.install' ? '正在准备安装' : INSTALL}
            </ActionButton>
          )}
        </>
      }
    >
      {maintenance.maintenance && <MaintenanceAlert />}
      <UpdateProgress update={update}>
        {PHASE_TEXTS[phase]}
        {version && ` · V${version}`}
      </UpdateProgress>
      <ReleaseNotes notes={update.notes} />
      <UpdateError error={update.error} />
      <p className="hint">启动后及每4小时自动检查。有新版时提示，点击后下载；运行任务时不会自动安装。</p>
    </Card>
  );
}

/**
 * The button doesn't hide the alert itself. The alert stays until the maintenance state turns
 * false, so after a failure the seller still has the button to try again.
 */
function MaintenanceAlert() {
  return (
    <Alert
      type="warning"
      showIcon
      title="更新维护中：定时与自动恢复已暂停"
      description="请先核对店铺和任务是否正常，再退出维护，定时任务随后照常执行。"
      action={
        <ActionButton
          uiRole="functional"
          size="small"
          icon={<LogoutOutlined />}
          onClick={() => finishMaintenance().then(() => ({ ok: true }), tellFailure)}
        >
          退出维护
        </ActionButton>
      }
    />
  );
}
