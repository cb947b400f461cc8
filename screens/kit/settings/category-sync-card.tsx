/*
 * Shows the state of the category data and lets the user renew it. The hook polls the status while
 * the card is mounted and also takes the answer to a sync as the new status. Both ways write the
 * same state, so a counter decides whether a polled answer still counts. The card only draws that
 * state.
 */
import { SyncOutlined } from '@ant-design/icons';
import { Alert, Card, Typography } from 'antd';
import { useEffect, useRef, useState } from 'react';
import type { CategoryStatus } from '../../../contract/settings.ts';
import { ActionButton } from '../actions/index.ts';
import { invokeCommand } from '../command.ts';
import { statusTone } from '../tones.tsx';

const POLL_MS = 4000;

/** The marketplace's categories as this machine has them, and their renewal. */
export function CategorySyncCard() {
  const { status, syncing, sync } = useCategoryStatus();
  const { phase, message, running, data } = status;
  // The tone also picks the alert's type, where neutral is replaced by info.
  const tone = statusTone(phase);
  const names = data?.names ?? [];

  return (
    <Card title="商品类目" className="settings-card">
      <p className="settings-fact">
        类目版本：{data?.version || '尚未同步'} · {data?.count ?? 0} 条
      </p>
      <p className="settings-note">填写商品时从这里选择类目。平台调整类目后，同步一次即可。</p>
      {message && <Alert type={tone === 'neutral' ? 'info' : tone} showIcon title={message} />}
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
      <ActionButton uiRole="functional" icon={<SyncOutlined />} loading={syncing || running} onClick={sync}>
        同步类目
      </ActionButton>
    </Card>
  );
}

function useCategoryStatus() {
  const [status, setStatus] = useState<Partial<CategoryStatus>>({});
  // Covers this card's own request, while running in the status keeps the button loading for a
  // sync that only the poll knows of.
  const [syncing, setSyncing] = useState(false);
  // Grows with every answer to a sync: a status that was asked for before it is out of date.
  const syncs = useRef(0);

  useEffect(() => {
    // When a read takes longer than the interval, the ticks in between are skipped, so two reads
    // never overlap.
    let reading = false;
    async function read() {
      if (reading) return;
      reading = true;
      // A read begun at 0 is dropped, whether it succeeds or fails, if a sync has raised the
      // counter to 1 meanwhile.
      const asked = syncs.current;
      try {
        const answer = await invokeCommand('category.status');
        if (asked === syncs.current) setStatus(answer ?? {});
      } catch (error) {
        const message = (error as Error).message || '类目状态读取失败';
        // Only phase and message change, so the last known version, count and names stay on
        // screen.
        if (asked === syncs.current) setStatus(kept => ({ ...kept, phase: 'error', message }));
      }
      reading = false;
    }
    void read();
    const timer = setInterval(read, POLL_MS);
    return () => clearInterval(timer);
  }, []);

  async function sync() {
    setSyncing(true);
    try {
      const answer = await invokeCommand('category.sync');
      setStatus(answer ?? {});
    } catch (error) {
      setStatus(kept => ({ ...kept, phase: 'error', message: (error as Error).message }));
    }
    // Raised after a failed sync too, so that an older read can't wipe out its error message.
    syncs.current += 1;
    setSyncing(false);
  }

  return { status, syncing, sync };
}
