/*
 * Shows the state of the seller's Feishu tables, either as a notice in the top bar or as a whole
 * settings section. useTemplateStatus holds the requests and their results; the code here derives
 * from them the note of the card, the obstacle to an upgrade and the failure alert. An upgrade
 * goes from the button through a confirmation dialog to the hook, and its outcome comes back as a
 * new status or failure.
 */
import { ReadOutlined, ReloadOutlined, ToolOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { NO_TABLES_YET, SETUP_REQUIRED_PHRASE } from '../../../contract/recognized-messages.ts';
import type { TemplateStatus } from '../../../contract/settings.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { ActionButton, ActionModal } from '../../kit/actions/index.ts';
import { redactSecrets } from '../../kit/error-text.ts';
import { MANUAL_NOTICE, openFeishuManual } from '../../kit/feishu-manual.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { OriginalText } from '../../kit/original-text.tsx';
import { Card } from '../../kit/page/index.ts';
import { TemplateNotice } from '../top-bar/template-notice.tsx';
import { FeishuConnectionCard } from './feishu-connection-card.tsx';
import { TemplateReport } from './template-report.tsx';
import { type TemplateFailure, useTemplateStatus } from './use-template-status.ts';
import './settings.css';

const BUSY = '正在处理飞书数据表，请稍候';

interface FeishuTemplatePanelProps {
  /** Shows the whole panel. Without it, there is only a notice, and only when the tables need an upgrade. */
  expanded: boolean;
  navigate: Navigate;
}

/**
 * The seller's Feishu tables: how they are connected, and whether they have all fields that this version needs. It adds
 * what is missing.
 */
export function FeishuTemplatePanel({ expanded, navigate }: FeishuTemplatePanelProps) {
  const { status, failure, setFailure, busy, read, upgrade } = useTemplateStatus();

  // The hook above has already run, so the tables are checked in this form too. While the status
  // is null nothing appears, so tables that haven't been read aren't reported as outdated.
  if (!expanded) return status && !status.current && <TemplateNotice navigate={navigate} />;

  const obstacle = upgradeObstacle(status, busy);
  // The phrase is looked for in the detail, because the text has been reworded for the seller. If
  // it is found, the card shows a note instead of the failure alert.
  const unconnected = Boolean(failure?.detail.includes(SETUP_REQUIRED_PHRASE));
  return (
    <div className="page form-page">
      <FeishuConnectionCard unconnected={unconnected} tablesRead={status !== null} />
      <Card
        title="飞书模板"
        note={(busy && BUSY) || (unconnected && NO_TABLES_YET) || (status && templateState(status))}
        actions={
          <>
            <ActionButton
              size="small"
              icon={<ReloadOutlined spin={busy} />}
              aria-label="重新检查"
              onClick={() => void read()}
            >
              重新检查
            </ActionButton>
            <ActionButton
              uiRole="primary"
              type="primary"
              size="small"
              icon={<ToolOutlined />}
              disabled={obstacle !== ''}
              disabledReason={obstacle}
              aria-label="升级模板"
              onClick={() => status && confirmUpgrade(status, upgrade)}
            >
              升级模板
            </ActionButton>
          </>
        }
      >
        {failure && !unconnected && (
          <UpgradeFailure
            failure={failure}
            showDetail={detail => setFailure(current => current && { ...current, detail })}
          />
        )}
        {status && <TemplateReport status={status} />}
      </Card>
    </div>
  );
}

/**
 * Gives an empty string for outdated tables, since TemplateReport then shows the counts and the
 * note. A missing part is dropped together with its separator: version 3 without a note gives
 * “已是最新（版本 3）”.
 */
function templateState({ current, version, note }: TemplateStatus): string {
  if (!current) return '';
  return [version && `已是最新（版本 ${version}）`, note && redactSecrets(note)].filter(Boolean).join(' · ');
}

/** Why an upgrade isn't possible now; empty when it is. */
function upgradeObstacle(status: TemplateStatus | null, busy: boolean): string {
  // The first match wins. Busy comes before the status, because an older status stays visible
  // during a new read. With 2 blocking fields and 5 actions, the reason names the blocking fields,
  // and none of the 5 is offered yet.
  if (busy) return BUSY;
  if (!status) return '还没有读到模板状态，请重新检查';
  if (status.blocking?.length) return '请先在飞书里处理标为“需处理”的字段，再重新检查';
  if (!status.actions?.length) return '没有需要升级的内容';
  return '';
}

/**
 * The dialog keeps the status of the click. The number of changes it shows and the fingerprint it
 * sends therefore belong together, even if a newer status arrives while it is open.
 */
function confirmUpgrade(status: TemplateStatus, upgrade: (fingerprint: string) => unknown): void {
  const dialog = ActionModal.confirm({
    title: '同步升级飞书模板',
    content: `将对飞书数据表做 ${status.actions?.length} 项改动，开始前会先备份表格结构。`,
    okText: '开始升级',
    onOk: () => {
      // The panel shows the result. After a failure, an open dialog would offer the same upgrade again.
      dialog.destroy();
      return upgrade(status.fingerprint);
    },
  });
}

interface UpgradeFailureProps {
  failure: TemplateFailure;
  /**
   * Replaces the detail and keeps the text. The panel passes an updater that leaves null as it is,
   * so a late call can't bring back a failure that has been cleared.
   */
  showDetail: (detail: string) => void;
}

/**
 * A failure that leaves doubt is a warning rather than an error. The original message is added
 * only when it differs from the text, so that the same sentence isn't shown twice.
 */
function UpgradeFailure({ failure, showDetail }: UpgradeFailureProps) {
  return (
    <Alert
      type={leavesDoubt(failure.detail) ? 'warning' : 'error'}
      showIcon
      title={failure.text}
      description={
        <div className="template-failure">
          <ActionButton size="small" icon={<ReadOutlined />} onClick={() => openFeishuManual(showDetail)}>
            查看飞书配置说明
          </ActionButton>
          <span>{MANUAL_NOTICE}</span>
          {failure.detail !== failure.text && <OriginalText>{failure.detail}</OriginalText>}
        </div>
      }
    />
  );
}
