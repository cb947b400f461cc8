import { Alert, Descriptions, Drawer } from 'antd';
import { RUN_RECORD_DETAIL_FIELDS, RUN_UNCONFIRMED, type RunRecord } from '../../contract/runs.ts';
import { normalizeStoreCode } from '../../contract/stores.ts';
import { redactSecrets } from '../kit/error-text.ts';
import { useLastOpened } from '../kit/last-opened.ts';
import { StatusTag, statusTone, type Tone } from '../kit/tones.tsx';
import { wholeTime } from './run-time.tsx';

type Field = keyof RunRecord;

/** Fields that are shown in another form than the stored text. */
const WORDINGS: Partial<Record<Field, (value: string) => string>> = {
  store: normalizeStoreCode,
  created_at: wholeTime,
  updated_at: wholeTime,
  error: redactSecrets,
};

export function RunDetailDrawer({ run: open, close }: { run: RunRecord | null; close(): void }) {
  const run = useLastOpened(open);
  return (
    <Drawer title="运行详情" size={520} open={open !== null} onClose={close}>
      {run?.status === RUN_UNCONFIRMED && (
        <Alert
          className="run-doubt"
          type="warning"
          showIcon
          title="店铺没有确认这次上架"
          description="商品可能已经在店铺里。请先到店铺后台核对，再决定是否重新上架。"
        />
      )}
      {run && (
        <Descriptions
          className="run-detail"
          bordered
          size="small"
          column={1}
          items={RUN_RECORD_DETAIL_FIELDS.map(([field, label]) => ({
            key: field,
            label,
            children: <FieldValue field={field} value={String(run[field] ?? '')} />,
          }))}
        />
      )}
    </Drawer>
  );
}

function FieldValue({ field, value }: { field: Field; value: string }) {
  if (value === '') return <StatusTag kind="neutral">未记录</StatusTag>;
  return <StatusTag kind={fieldTone(field, value)}>{WORDINGS[field]?.(value) ?? value}</StatusTag>;
}

function fieldTone(field: Field, value: string): Tone {
  if (field === 'status') return statusTone(value);
  return field === 'error' ? 'error' : 'neutral';
}
