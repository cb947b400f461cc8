/*
 * Polls the category status every four seconds and shows it in the note of a card. The sync button
 * feeds its own answer into the same polled content through show, so both sources end up in one
 * status. Read failures and sync failures are held apart, because each has its own notice and only
 * a read can be retried from there.
 */
import { SyncOutlined } from '@ant-design/icons';
import { Alert, Typography } from 'antd';
import { useState } from 'react';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { Card, FailedNotice } from '../../kit/page/index.ts';
import { usePolled } from '../../kit/polling.ts';
import { statusTone } from '../../kit/state-colors.tsx';
import { READ_LIMIT, SERVICE_READ_LIMIT } from '../../kit/time-limit.ts';

const POLL_MS = 4000;

/** The marketplace's categories on this computer, and a button that reads them again. */
export function CategorySyncCard() {
  const polled = usePolled(POLL_MS, () => invokeInBackground('category.status', {}, READ_LIMIT));
  const { content: status, failure, read, show } = polled;
  // Before the first answer there is no status, so all four are undefined and the card renders
  // without them.
  const { phase, message, running, data } = status ?? {};
  const tone = statusTone(phase);
  const names = data?.names ?? [];

  // It is cleared during rendering once a status says that a sync is running. The condition is
  // false in the next render, so this can't loop.
  const [syncFailure, setSyncFailure] = useState('');
  // Only its answer was lost.
  if (running && syncFailure) setSyncFailure('');

  // The service's message gives way to either failure. A message with an error or warning tone
  // becomes an alert; with another tone it is appended to the note.
  const news = message && failure === undefined && !syncFailure ? userErrorText(message) : '';
  const needsSeller = tone === 'error' || tone === 'warning';

  async function sync() {
    setSyncFailure('');
    try {
      // The answer may still say that the sync is running. The button then keeps its loading state
      // until a later poll says otherwise.
      show({ content: await invokeInBackground('category.sync', {}, SERVICE_READ_LIMIT) });
    } catch (error) {
      setSyncFailure(userErrorText(error));
    }
  }

  return (
    <Card
      title="商品类目"
      note={
        <>
          类目版本：
          {status && `${data?.version || '尚未同步'} · ${data?.count ?? 0} 个类目`}
          {!status && (failure === undefined ? '正在读取…' : '—')}
          {news && !needsSeller && ` · ${news}`}
        </>
      }
      actions={
        <ActionButton
          uiRole="functional"
          size="small"
          icon={<SyncOutlined />}
          loading={running}
          onClick={sync}
        >
          同步类目
        </ActionButton>
      }
    >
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
      {news && needsSeller && <Alert type={tone} showIcon title={news} />}
      {syncFailure && (
        <Alert
          className="alert-line"
          type="error"
          showIcon
          title="类目没有同步成功"
          description={syncFailure}
        />
      )}
      {failure !== undefined && <FailedNotice title="类目状态读取失败" reason={failure} retry={read} />}
    </Card>
  );
}
