import { SaveOutlined } from '@ant-design/icons';
import { Input, message } from 'antd';
import { useEffect, useState } from 'react';
import type { Settings, SettingsChange } from '../../../contract/settings.ts';
import { ActionButton, ActionForm } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { FailureAlert } from '../../kit/failure-alert.tsx';
import { MANUAL_HINT, MANUAL_NOTICE } from '../../kit/feishu-manual.ts';
import { readPageState, writePageState } from '../../kit/page-state.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { SAVE_LIMIT } from '../../kit/time-limit.ts';
import { fireWindowEvent } from '../../kit/window-events.ts';

/** What the seller has typed and not saved yet. The secret is never kept. */
type Connection = Partial<Pick<Settings, 'feishu_app_id' | 'feishu_base_url'>>;

const UNSAVED = 'settings.form';
/** An empty field would say that nothing is connected. */
const READING = '正在读取…';
const UNREAD = '没有读到';

interface Props {
  /** The stored connection. Undefined until it has been read. */
  stored?: Partial<Settings>;
  /** It could not be read. */
  unread: boolean;
  saved(): void;
  /** What was typed is dropped. */
  cancel(): void;
}

export function FeishuConnectionForm({ stored, unread, saved, cancel }: Props) {
  const [form] = ActionForm.useForm<SettingsChange>();
  const [initial] = useState(() => knownConnection(stored));
  const [saveFailure, setSaveFailure] = useState('');

  // The answer may come after the seller has begun to type.
  useEffect(() => {
    if (!stored) return;
    const known = knownConnection(stored);
    for (const field of ['feishu_app_id', 'feishu_base_url'] as const) {
      if (!form.isFieldTouched(field)) form.setFields([{ name: field, value: known[field], touched: false }]);
    }
  }, [form, stored]);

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
    void message.success('飞书连接已保存');
    fireWindowEvent('feishu-settings-changed');
    saved();
  }

  const placeholder = (unread && UNREAD) || (!stored && READING);
  // A secret belongs to its App ID. Some sidecars don't say whether they have one.
  const needsSecret = stored !== undefined && !(stored.has_secret ?? stored.feishu_app_id);

  return (
    <>
      <p className="hint">
        <strong>{MANUAL_NOTICE}</strong>
        <span>{MANUAL_HINT}</span>
      </p>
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
          <Input
            placeholder={placeholder || '在飞书开放平台的应用凭证中查看，以 cli_ 开头'}
            spellCheck={false}
          />
        </ActionForm.Item>
        <ActionForm.Item
          name="feishu_base_url"
          label="飞书多维表格完整链接"
          rules={[{ required: true, message: '请粘贴飞书多维表格完整链接' }]}
        >
          <Input
            placeholder={placeholder || 'https://你的公司.feishu.cn/base/多维表格标识'}
            spellCheck={false}
          />
        </ActionForm.Item>
        <ActionForm.Item
          name="feishu_app_secret"
          label="App Secret"
          rules={[{ required: needsSecret, message: '请填写飞书应用的 App Secret' }]}
          extra={
            needsSecret
              ? '在 App ID 旁边查看。保存后不会再显示。'
              : '已保存的 App Secret 不会显示；留空则继续使用。'
          }
        >
          {/* Browsers fill in a saved password despite "off", but never a new one. */}
          <Input.Password autoComplete="new-password" />
        </ActionForm.Item>
        <div className="controls">
          <ActionButton
            uiRole="primary"
            type="primary"
            htmlType="submit"
            icon={<SaveOutlined />}
            aria-label="保存设置"
          >
            保存设置
          </ActionButton>
          <ActionButton
            onClick={() => {
              writePageState(UNSAVED);
              cancel();
            }}
          >
            取消
          </ActionButton>
        </div>
      </ActionForm>
      <FailureAlert className="notice-below" failure={saveFailure} />
    </>
  );
}

/** The seller's unsaved text, or else the stored one. */
function knownConnection(stored: Partial<Settings> | undefined): Connection {
  const unsaved = readPageState(UNSAVED) as Connection | undefined;
  return {
    feishu_app_id: unsaved?.feishu_app_id ?? stored?.feishu_app_id,
    feishu_base_url: unsaved?.feishu_base_url ?? stored?.feishu_base_url,
  };
}
