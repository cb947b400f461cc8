import { ReadOutlined, SaveOutlined } from '@ant-design/icons';
import { Alert, Input, message } from 'antd';
import { useCallback, useEffect, useState } from 'react';
import { leavesDoubt } from '../../../contract/phrases.ts';
import type { Settings, SettingsChange } from '../../../contract/settings.ts';
import { ActionButton, ActionForm } from '../../kit/actions/index.ts';
import { cachedCommandResult, cachedInvoke } from '../../kit/cache.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { MANUAL_HINT, MANUAL_NOTICE, openFeishuManual } from '../../kit/feishu-manual.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import { Card, FailedNotice } from '../../kit/page/index.ts';
import { readPageState, writePageState } from '../../kit/page-state.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { SAVE_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { fireWindowEvent } from '../../kit/window-events.ts';

/** What the seller has typed and not saved yet. The secret is never kept. */
type Connection = Partial<Pick<Settings, 'feishu_app_id' | 'feishu_base_url'>>;

const UNSAVED = 'settings.form';
/** An empty field would say that nothing is connected. */
const READING = '正在读取…';
const UNREAD = '没有读到';

/** The connection to the seller's Feishu tables. */
export function FeishuConnectionForm() {
  const [form] = ActionForm.useForm<SettingsChange>();
  const [initial] = useState(() => knownConnection(cachedCommandResult('settings.get')));

  const [reading, setReading] = useState(true);
  const [readFailure, setReadFailure] = useState('');
  const [saveFailure, setSaveFailure] = useState('');
  const [reads] = useState(onlyNewest);

  const read = useCallback(async () => {
    const isNewest = reads.begin();
    setReading(true);
    try {
      const known = knownConnection(await cachedInvoke('settings.get'));
      if (!isNewest()) return;
      setReading(false);
      setReadFailure('');
      for (const field of ['feishu_app_id', 'feishu_base_url'] as const) {
        if (!form.isFieldTouched(field)) form.setFieldValue(field, known[field]);
      }
    } catch (error) {
      if (!isNewest()) return;
      setReading(false);
      setReadFailure(failureText(error));
      tellFailure(error);
    }
  }, [form]);
  useEffect(() => {
    void read();
    return reads.dropOpen;
  }, [read]);

  /** Keeps only what was changed. The other fields may not have been read yet. */
  const keepUnsaved = ({ feishu_app_secret: _, ...changed }: Partial<SettingsChange>) => {
    if (Object.keys(changed).length === 0) return;
    writePageState(UNSAVED, { ...(readPageState(UNSAVED) as Connection | undefined), ...changed });
  };

  async function save({ feishu_app_id, feishu_base_url, feishu_app_secret = '' }: SettingsChange) {
    const change = { feishu_app_id, feishu_base_url, feishu_app_secret };
    setSaveFailure('');
    try {
      await invokeInBackground('settings.save', change, SAVE_LIMIT);
    } catch (error) {
      setSaveFailure(userErrorText(error));
      tellFailure(error);
      return;
    }
    writePageState(UNSAVED);
    form.setFieldValue('feishu_app_secret', '');
    void message.success('飞书连接已保存');
    fireWindowEvent('feishu-settings-changed');
  }

  const unread = (reading && READING) || (readFailure && UNREAD);

  return (
    <Card
      className="connection-card"
      title="飞书连接"
      actions={
        <ActionButton size="small" icon={<ReadOutlined />} onClick={() => openFeishuManual()}>
          查看飞书配置说明
        </ActionButton>
      }
    >
      <p className="hint">
        <strong>{MANUAL_NOTICE}</strong>
        <span>{MANUAL_HINT}</span>
      </p>
      {readFailure && (
        <FailedNotice inForm title="已保存的连接没有读取成功" reason={readFailure} retry={read} />
      )}
      <ActionForm<SettingsChange>
        form={form}
        name="feishu-connection"
        layout="vertical"
        requiredMark={false}
        autoComplete="off"
        initialValues={initial}
        onValuesChange={keepUnsaved}
        onFinish={save}
      >
        <ActionForm.Item
          name="feishu_app_id"
          label="App ID"
          rules={[{ required: true, message: '请填写飞书应用的 App ID' }]}
        >
          <Input placeholder={unread || '在飞书开放平台的应用凭证中查看，以 cli_ 开头'} spellCheck={false} />
        </ActionForm.Item>
        <ActionForm.Item
          name="feishu_base_url"
          label="飞书多维表格完整链接"
          rules={[{ required: true, message: '请粘贴飞书多维表格完整链接' }]}
        >
          <Input placeholder={unread || 'https://你的公司.feishu.cn/base/多维表格标识'} spellCheck={false} />
        </ActionForm.Item>
        <ActionForm.Item
          name="feishu_app_secret"
          label="App Secret"
          extra="已保存的 App Secret 不会显示；留空则继续使用。"
        >
          {/* Browsers fill in a saved password despite "off", but never a new one. */}
          <Input.Password autoComplete="new-password" />
        </ActionForm.Item>
        <ActionButton
          uiRole="primary"
          type="primary"
          htmlType="submit"
          icon={<SaveOutlined />}
          aria-label="保存设置"
        >
          保存设置
        </ActionButton>
      </ActionForm>
      {saveFailure && (
        <Alert
          className="notice-below"
          type={leavesDoubt(saveFailure) ? 'warning' : 'error'}
          showIcon
          title={saveFailure}
        />
      )}
    </Card>
  );
}

/** The seller's unsaved text, or else the stored one. */
function knownConnection(stored: Settings | null | undefined): Connection {
  const unsaved = readPageState(UNSAVED) as Connection | undefined;
  return {
    feishu_app_id: unsaved?.feishu_app_id ?? stored?.feishu_app_id,
    feishu_base_url: unsaved?.feishu_base_url ?? stored?.feishu_base_url,
  };
}
