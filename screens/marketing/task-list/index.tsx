/*
 * Lists the tasks of handed-over plans and keeps the list fresh by polling. The pace depends on
 * the open plan's work and on the tasks that were read last. When another task is handed over, the
 * list is read at once, that task is unfolded, and the table turns to its page. After that, the
 * seller's own folding and paging hold until the next hand-over.
 */
import { ReloadOutlined } from '@ant-design/icons';
import { Table, type TableColumnType } from 'antd';
import { useEffect, useEffectEvent, useState } from 'react';
import type { MarketingTask, MarketingTaskStatus } from '../../../contract/marketing.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { Card, EmptyState, ReadContent, SampleTag } from '../../kit/page/index.ts';
import { usePolled } from '../../kit/polling.ts';
import { useIsManual, useOpenPlan, useOpenPlanPart } from '../open-plan-context.ts';
import { TaskDetails } from './task-details.tsx';
import { TaskStatus } from './task-status.tsx';
import './task-list.css';

/**
 * The quick pace is for the time in which an action on the plan runs or some task is being
 * executed. Otherwise the slow one is enough.
 */
const QUICK_MS = 2000;
const SLOW_MS = 15_000;
const PAGE_SIZE = 5;

/**
 * The fixed widths take 520 of the table's 720. The plan's name, which has no width, gets its room
 * from the rest.
 */
const COLUMNS: TableColumnType<MarketingTask>[] = [
  { title: '方案', ellipsis: true, render: (_, { plan_name, id }) => plan_name || id },
  { title: '来源', dataIndex: 'source', width: 140, ellipsis: true },
  { title: '状态', width: 120, render: (_, { status }) => <TaskStatus status={status} /> },
  { title: '范围', width: 180, render: (_, task) => scopeText(task) },
  { title: '版本', dataIndex: 'revision', width: 80, align: 'end' },
];

/** What has become of the plans that were handed over. */
export function MarketingTaskList() {
  const isWorking = useOpenPlanPart(({ work }) => work !== '');
  const handedOver = useOpenPlanPart(({ task }) => task);
  // Kept as state because the pace is an argument of the same usePolled call that returns the
  // tasks. It therefore follows one render after them.
  const [isUnderway, setUnderway] = useState(false);
  const { content, failure, read } = usePolled(
    isWorking || isUnderway ? QUICK_MS : SLOW_MS,
    useOpenPlan().readTasks,
  );
  // Runs with each new content, so the pace slows down again as soon as no task is being executed.
  useEffect(() => setUnderway(content?.some(({ status }) => status === '执行中') ?? false), [content]);

  const [unfolded, setUnfolded] = useState<readonly string[]>([]);
  /** Undefined for the page with the task that was handed over last. */
  const [chosenPage, choosePage] = useState<number>();
  // An effect event sees the current task and `read` without making them dependencies of the
  // effect below. That effect runs only when the task's ID or its execution ID changes.
  const follow = useEffectEvent(async () => {
    if (!handedOver) return;
    // Until the new one is there, the one before stays unfolded. Otherwise the page would get shorter, and jump.
    await read();
    // Only this one. Otherwise the list would get longer with each plan.
    setUnfolded([handedOver.id]);
    // Gives up the page the seller had turned to, so that pageOf decides again.
    choosePage(undefined);
  });
  // Not with each of its steps: the seller may have folded it.
  useEffect(() => void follow(), [handedOver?.id, handedOver?.execution_id]);

  const isManual = useIsManual();
  // Undefined while nothing has been read, so the hints of the note stay away until then.
  const hasTask = (wanted: MarketingTaskStatus) => content?.some(({ status }) => status === wanted);
  return (
    <Card
      title="营销任务"
      note={
        <>
          {hasTask('待核验') && '待核验的任务不会重复提交。请到店铺后台核对活动。'}
          {isManual && hasTask('待执行') && '请照着任务，到店铺后台设置活动。'}{' '}
          {content && content.length > 0 && <SampleTag />}
        </>
      }
      actions={
        <ActionButton size="small" icon={<ReloadOutlined />} onClick={() => read()}>
          刷新任务
        </ActionButton>
      }
    >
      <ReadContent name="营销任务" content={content} failure={failure} read={read}>
        {tasks =>
          tasks.length === 0 ? (
            <EmptyState title="暂无营销任务" text="把方案交给AI智能助手后，进度会显示在这里。" />
          ) : (
            <Table<MarketingTask>
              size="small"
              rowKey="id"
              columns={COLUMNS}
              dataSource={tasks}
              tableLayout="fixed"
              scroll={{ x: 720 }}
              pagination={{
                pageSize: PAGE_SIZE,
                hideOnSinglePage: true,
                showSizeChanger: false,
                current: chosenPage ?? pageOf(handedOver, tasks),
                onChange: choosePage,
              }}
              expandable={{
                expandedRowKeys: unfolded,
                // The keys are strings, since `rowKey` is the task's ID.
                onExpandedRowsChange: ids => setUnfolded(ids as string[]),
                expandedRowRender: task => <TaskDetails task={task} />,
              }}
            />
          )
        }
      </ReadContent>
    </Card>
  );
}

/**
 * Pages count from 1. With 5 tasks a page, index 7 gives floor(7 / 5) + 1 = 2. A task that isn't
 * in the list, or none at all, has index -1, which is raised to 0 and gives page 1.
 */
function pageOf(task: MarketingTask | null, tasks: readonly MarketingTask[]): number {
  const index = tasks.findIndex(({ id }) => id === task?.id);
  return Math.floor(Math.max(index, 0) / PAGE_SIZE) + 1;
}

/**
 * Stores with 2 and 3 products give 2 stores and 5 products. A product offered in both stores
 * counts twice. Without stores there is only a dash.
 */
function scopeText({ stores }: Partial<MarketingTask>): string {
  if (!stores?.length) return '—';
  return `${stores.length} 家店铺 · ${stores.reduce((sum, { count }) => sum + count, 0)} 个商品`;
}
