import { SyncOutlined } from '@ant-design/icons';
import { Alert, Card, Typography } from 'antd';
import { useCallback, useEffect, useRef, useState } from 'react';
import type { CategoryStatus } from '../../../contract/settings.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeCommand } from '../../kit/command.ts';
import { redactSecrets } from '../../kit/error-text.ts';
import { statusTone } from '../../kit/tones.tsx';
import { failureText } from '../../kit/ui-report.ts';

const POLL_MS = 4000;
/** For so many polls an open one is waited for. */
const PATIENCE = 5;

/** The marketplace's categories as this machine has them, and their renewal. */
export function CategorySyncCard() {
  const { status, failure, sync } = useCategoryStatus();
  const { phase, message, running, data } = status ?? {};
  const tone = failure ? 'error' : statusTone(phase);
  const notice = redactSecrets(failure || message || '');
  const names = data?.names ?? [];

  return (
    <Card title="商品类目" className="settings-card">
      <p className="settings-fact">
        类目版本：{status ? `${data?.version || '尚未同步'} · ${data?.count ?? 0} 条` : '—'}
      </p>
      <p className="settings-note">填写商品时从这里选择类目。平台调整类目后，同步一次即可。</p>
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

function useCategoryStatus() {
  /** The last answer; null before the first one. */
  const [status, setStatus] = useState<Partial<CategoryStatus> | null>(null);
  /** Why there is no newer one. */
  const [failure, setFailure] = useState('');
  // Grows with every read and with every end of a sync: what was asked for before is out of date.
  const newest = useRef(0);

  const show = useCallback((answer: CategoryStatus | null) => {
    setStatus(answer ?? {});
    setFailure('');
  }, []);

  useEffect(() => {
    let patience = 0;
    async function read() {
      if (patience > 0) {
        patience -= 1;
        return;
      }
      patience = PATIENCE;
      newest.current += 1;
      const question = newest.current;
      try {
        const answer = await invokeCommand('category.status');
        if (question === newest.current) show(answer);
      } catch (error) {
        if (question === newest.current) setFailure(failureText(error) || '类目状态读取失败');
      }
      patience = 0;
    }
    void read();
    const timer = setInterval(read, POLL_MS);
    return () => clearInterval(timer);
  }, [show]);

  async function sync() {
    try {
      show(await invokeCommand('category.sync'));
    } catch (error) {
      setFailure(failureText(error));
    }
    newest.current += 1;
  }

  return { status, failure, sync };
}
