/*
 * Lists the offers as a table in which a row shows one record, its state and, where there is one,
 * the step that helps it on. The rules of record-states.ts choose that step and the target of the
 * title, and two lookup tables in the component turn the choice into a background command or a
 * callback of the page. The title and both kinds of button go through carryOut, which notes a
 * refusal and then has the list read again. Refusals are the only state kept here, filed under id
 * and status together, so they vanish from view when a record changes its status.
 */
import { ExportOutlined } from '@ant-design/icons';
import { Table, type TableColumnType } from 'antd';
import { useState } from 'react';
import type { ListedRecord } from '../../contract/sourcing/records.ts';
import { ActionButton, RunButton, useFocusInPlace } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { ListTime } from '../kit/list-time.tsx';
import { RowActions } from '../kit/page/index.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import { TaskThumbnail } from '../kit/thumbnails.tsx';
import { NO_LIMIT, STEP_LIMIT } from '../kit/time-limit.ts';
import { type NextStep, nextStep, STATES, stateReason, titleTarget } from './record-states.ts';

export interface WaysOn {
  openRecord(id: string): Promise<void>;
  openPlan(plan_id: string): Promise<void>;
  /** Reads the list again. */
  changed(): Promise<void>;
}

interface Props extends WaysOn {
  records: ListedRecord[];
}

/** Below this width, the table scrolls sideways. */
const NARROWEST = 1000;

export function RecordTable({ records, ...waysOn }: Props) {
  /** Why the last step of an offer was refused, while it is in the same state. */
  const [refusals, setRefusals] = useState<Readonly<Record<string, string>>>({});
  // Merges into the newest map, so steps of several offers that end close together don't wipe out
  // each other's texts.
  const tell = (record: ListedRecord, refusal: string) =>
    setRefusals(before => ({ ...before, [stateKey(record)]: refusal }));

  // The old refusal is cleared first, so a second try doesn't show the text of the first while it
  // runs. A failed step doesn't reject: its text is filed under the status the record had at the
  // click. The list is read again either way, because the record may have changed even if the step
  // was refused.
  async function carryOut(record: ListedRecord, step: () => Promise<unknown>): Promise<void> {
    tell(record, '');
    try {
      await step();
    } catch (failure) {
      tell(record, userErrorText(failure));
    }
    await waysOn.changed();
  }

  const openSource = ({ source_url: url }: ListedRecord) =>
    invokeInBackground('sourcing1688.open', { url }, STEP_LIMIT);
  // The keys are the button labels themselves. The Record type makes the compiler demand an entry
  // here for each label that NextStep gains.
  const steps: Record<NextStep, (record: ListedRecord) => Promise<unknown>> = {
    取消排队: ({ id: record_id }) =>
      invokeInBackground('sourcing1688.skip', { record_id, queue_action: 'cancel' }, STEP_LIMIT),
    打开方案: ({ plan_id }) => waysOn.openPlan(plan_id),
    // The host may ask the seller first.
    重新生成: ({ id: record_id }) =>
      invokeInBackground('sourcing1688.generate', { record_id, queue_action: 'retry' }, NO_LIMIT),
    修改: ({ id }) => waysOn.openRecord(id),
    核对: ({ id }) => waysOn.openRecord(id),
    打开货源: openSource,
  };
  // Covers each answer of titleTarget in the same way, and shares its functions with the steps, so
  // title and button of an offer open the same thing.
  const targets: Record<ReturnType<typeof titleTarget>, (record: ListedRecord) => Promise<unknown>> = {
    plan: steps.打开方案,
    source: openSource,
    offer: ({ id }) => waysOn.openRecord(id),
  };

  const columns: TableColumnType<ListedRecord>[] = [
    {
      title: '缩略图',
      width: 76,
      render: (_, { thumbnail }) => (
        <TaskThumbnail
          image={thumbnail?.src ? { state: 'ready', path: thumbnail.src } : { state: 'failed' }}
        />
      ),
    },
    {
      title: '商品',
      render: (_, record) => (
        <Title record={record} open={() => carryOut(record, () => targets[titleTarget(record)](record))} />
      ),
    },
    { title: '成本', width: 104, align: 'end', render: (_, { cost }) => rangeText(cost) },
    // The seller may have changed it in the plan since.
    { title: '采集时售价', width: 112, align: 'end', render: (_, { price }) => rangeText(price) },
    {
      title: '来源',
      width: 60,
      align: 'center',
      render: (_, record) =>
        record.source_url && (
          <RunButton
            type="text"
            size="small"
            icon={<ExportOutlined />}
            title="在1688窗口打开"
            aria-label={`打开货源 ${record.title}`}
            run={() => carryOut(record, () => openSource(record))}
          />
        ),
    },
    {
      title: '状态',
      colSpan: 2,
      align: 'start',
      width: 256,
      // A refusal of offer 7 while it had failed is filed under "7 failed". Once the offer is
      // generating, the lookup asks for "7 generating" and finds nothing.
      render: (_, record) => <State record={record} refusal={refusals[stateKey(record)] ?? ''} />,
    },
    {
      colSpan: 0,
      width: 76,
      // This column has no heading of its own: its colSpan of 0 gives way to the state heading,
      // which spans two columns.
      render: (_, record) => {
        const step = nextStep(record);
        return (
          step && (
            <RowActions>
              <RunButton
                key={step}
                type="text"
                size="small"
                icon={null}
                aria-label={`${step} ${record.title}`}
                data-next-place={placeOf(record)}
                run={() => carryOut(record, () => steps[step](record))}
              >
                {step}
              </RunButton>
            </RowActions>
          )
        );
      },
    },
    { title: '采集时间', width: 120, render: (_, { created_at }) => <ListTime time={created_at} /> },
  ];
  return (
    <Table<ListedRecord>
      className="sourcing-records"
      size="small"
      rowKey="id"
      tableLayout="fixed"
      pagination={false}
      scroll={{ x: NARROWEST }}
      columns={columns}
      dataSource={records}
    />
  );
}

/** The focus comes here when a step has removed its own button. */
function Title({ record, open }: { record: ListedRecord; open(): unknown }) {
  return (
    <div ref={useFocusInPlace(placeOf(record))}>
      <ActionButton
        className="sourcing-title"
        type="text"
        icon={null}
        title={record.title}
        onClick={() => void open()}
      >
        <span>{record.title || '未命名商品'}</span>
      </ActionButton>
    </div>
  );
}

/**
 * The step button names this place in data-next-place and the title registers under it, so both
 * have to build it here for the focus to find its way.
 */
function placeOf({ id }: ListedRecord): string {
  return `offer-${id}`;
}

function State({ record, refusal }: { record: ListedRecord; refusal: string }) {
  const { status, queue_position: place } = record;
  const { label, tone } = STATES[status];
  // What the seller has just been refused goes before the stored reason of the state.
  const reason = refusal || stateReason(record);
  return (
    <>
      <StatusTag kind={tone}>{place ? `${label}（第 ${place} 位）` : label}</StatusTag>
      {reason && (
        <div className={refusal ? 'sourcing-reason sourcing-refusal' : 'sourcing-reason'} title={reason}>
          {reason}
        </div>
      )}
    </>
  );
}

function stateKey({ id, status }: ListedRecord): string {
  return `${id} ${status}`;
}

/**
 * "10–20" becomes "10 ~ 20", a single price passes unchanged, and an empty text becomes a dash.
 */
function rangeText(range: string): string {
  return range.replace('–', ' ~ ') || '—';
}
