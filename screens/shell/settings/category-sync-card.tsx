import { SyncOutlined } from '@ant-design/icons';
import { Alert, Typography } from 'antd';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeCommand, invokeInBackground } from '../../kit/command.ts';
import { redactSecrets } from '../../kit/error-text.ts';
import { Card } from '../../kit/page/index.ts';
import { usePolled } from '../../kit/polling.ts';
import { statusTone } from '../../kit/tones.tsx';
import { failureText } from '../../kit/ui-report.ts';

const POLL_MS = 4000;
const READ_FAILED = '类目状态读取失败';

/** The marketplace's categories on this computer, and a button that reads them again. */
export function CategorySyncCard() {
  const { content: status, failure, show } = usePolled(POLL_MS, () => invokeInBackground('category.status'));
  const { phase, message, running, data } = status ?? {};
  const failed = failure !== undefined;
  const tone = failed ? 'error' : statusTone(phase);
  const notice = redactSecrets((failed ? failure || READ_FAILED : message) ?? '');
  const names = data?.names ?? [];

  const sync = () =>
    invokeCommand('category.sync').then(
      content => show({ content }),
      error => show({ failure: failureText(error) }),
    );

  return (
    <Card title="商品类目">
      <p className="settings-fact">
        类目版本：{status ? `${data?.version || '尚未同步'} · ${data?.count ?? 0} 条` : '—'}
      </p>
      <p className="hint">填写商品时从这里选择类目。平台调整类目后，同步一次即可。</p>
      {notice && <Alert type={tone === 'neutral' ? 'info' : tone} showIcon title={notice} />}
      {names.length > 0 && (
        <Alert
          type="warning"
          title={`有 ${names.length} 个类目名称在当前类目中找不到，请核对`}
          description={
            <Typography.Paragraph
              className="category-names"
              copyable
              ellipsis={{ rows: 3, expandable: true }}
            >
              {names.join('、')}
            </Typography.Paragraph>
          }
        />
      )}
      <ActionButton uiRole="functional" icon={<SyncOutlined />} loading={running} onClick={sync}>
        同步类目
      </ActionButton>
    </Card>
  );
}
