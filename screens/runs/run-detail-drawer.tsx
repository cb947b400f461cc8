/*
 * Shows one run record in a drawer, as a table whose fields, labels and order come from
 * `RUN_RECORD_DETAIL_FIELDS`. Each value is first turned into text, and `fieldValue` then picks
 * how that text is shown. An unconfirmed run gets a warning above the table, since publishing it
 * again could list the product twice.
 */
import { Alert, Descriptions, Drawer } from 'antd';
import type { ReactNode } from 'react';
import { maskSecrets } from '../../contract/mask-secrets.ts';
import { RUN_RECORD_DETAIL_FIELDS, RUN_UNCONFIRMED, type RunRecord } from '../../contract/runs.ts';
import { userErrorText } from '../kit/error-text.ts';
import { useLastOpened } from '../kit/last-opened.ts';
import { wholeTime } from '../kit/list-time.tsx';
import { OriginalText } from '../kit/original-text.tsx';
import { SampleTag } from '../kit/page/index.ts';
import { StatusTag } from '../kit/state-colors.tsx';

interface Props {
  run: RunRecord | null;
  storeLabel(code: string): string;
  close(): void;
}

export function RunDetailDrawer({ run: open, storeLabel, close }: Props) {
  // Whether the drawer is open follows `open`, but its contents follow `run`, so they needn't
  // vanish at the moment `open` becomes null.
  const run = useLastOpened(open);
  return (
    <Drawer
      title={run && `${run.product_title || run.product_code} · ${storeLabel(run.store)}`}
      size={520}
      open={open !== null}
      onClose={close}
    >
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
            children: fieldValue(field, String(run[field] ?? ''), storeLabel),
          }))}
        />
      )}
    </Drawer>
  );
}

/**
 * Null and undefined arrive here as an empty text, whereas false arrives as "false" and 0 as "0",
 * so these are not taken for absent.
 */
function fieldValue(field: keyof RunRecord, value: string, storeLabel: Props['storeLabel']): ReactNode {
  // Has to come before the cases: otherwise an unknown `save_clicked` would read as "not clicked".
  if (value === '') return '—';
  switch (field) {
    case 'status':
      return (
        <>
          <StatusTag status={value} /> <SampleTag />
        </>
      );
    case 'store':
      return storeLabel(value);
    case 'save_clicked':
      // The boolean has become text by now, hence the comparison with "true".
      return value === 'true' ? '已点保存' : '没有点保存';
    case 'submit_clicked':
      return value === 'true' ? '已点提交' : '没有点提交';
    case 'created_at':
    case 'updated_at':
      return wholeTime(value);
    case 'error':
      return <RunError error={value} />;
    default:
      return value;
  }
}

function RunError({ error }: { error: string }) {
  // The original is offered only if it says something else. It is compared in its masked form, so
  // an error that was merely masked isn't shown twice.
  const text = userErrorText(error);
  return (
    <>
      {text}
      {text !== maskSecrets(error) && <OriginalText>{error}</OriginalText>}
    </>
  );
}
