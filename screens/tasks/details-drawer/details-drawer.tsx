/*
 * Shows one product in a drawer, with a table row for each of its store tasks and the links of a
 * task unfolded below it. The board's detailsRecordId opens the drawer, and closing it only sets
 * that id back to empty. The product comes from the board's computed products, and its live status
 * is handed down to the cells, which work out state, step and actions from it.
 */
import { Drawer, Table, type TableColumnType, Typography } from 'antd';
import { useState } from 'react';
import { storeLabel } from '../../../contract/stores.ts';
import { countedLinks, type LiveStatus } from '../../../contract/task-phases.ts';
import type { ListingTaskRow } from '../../../contract/tasks.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { useLastOpened } from '../../kit/last-opened.ts';
import { SampleTag } from '../../kit/page/index.ts';
import type { Product } from '../board/index.ts';
import { taskStanding } from '../state-words.ts';
import { useBoard, useTaskBoard } from '../use-board.ts';
import { LinksOfStore } from './links-of-store.tsx';
import { TaskActions } from './task-actions.tsx';
import { TaskState } from './task-state.tsx';
import '../task-table/task-table.css';
import './details-drawer.css';

/** The progress of a product in each of its stores. */
export function TaskDetailsDrawer() {
  const board = useTaskBoard();
  const opened = useBoard(({ detailsRecordId }) => detailsRecordId);
  const recordId = useLastOpened(opened);
  // Undefined when the product is no longer among the day's tasks; the drawer then asks for a new
  // choice.
  const product = useBoard(({ products }) => products[recordId]);
  return (
    <Drawer
      open={opened !== ''}
      size="min(1100px, 94vw)"
      title={
        <>
          任务详情 {product?.row.任务编号} <SampleTag />
        </>
      }
      destroyOnHidden
      onClose={() => board.change({ detailsRecordId: '' })}
    >
      {product ? <TaskDetails product={product} /> : '当前列表已更新，请重新选择任务。'}
    </Drawer>
  );
}

function TaskDetails({ product: { row, liveStatus } }: { product: Product }) {
  // Holds the keys that were folded in, not the open ones, so links that arrive while the drawer
  // is open are unfolded at first. destroyOnHidden discards this when the drawer closes.
  const [closed, setClosed] = useState<readonly string[]>([]);
  // When no task has links, the table gets no expandable setting at all, and so no column for the
  // arrows.
  const withLinks = row.items.filter(hasLinks).map(({ task_key }) => task_key);
  // The given widths add up to 750. At the scroll width of 940 the title gets the other 190, less
  // the arrow column where there is one.
  const columns: TableColumnType<ListingTaskRow>[] = [
    { title: '商品编码', dataIndex: '商品编码', width: 110 },
    { title: '标题', dataIndex: '商品标题', ellipsis: true },
    { title: '店铺', width: 170, render: (_, task) => storeLabel(task) },
    { title: '状态', width: 200, render: (_, task) => <TaskState task={task} liveStatus={liveStatus} /> },
    { title: '当前步骤', width: 110, render: (_, task) => currentStep(task, liveStatus) },
    {
      title: '操作',
      width: 160,
      fixed: 'end',
      render: (_, task) => <TaskActions task={task} liveStatus={liveStatus} />,
    },
  ];
  return (
    <>
      <Typography.Title level={4} className="task-details-title">
        {row.商品标题}
      </Typography.Title>
      <p className="task-details-product">
        商品编码 {row.商品编码}
        {row.sku_error && <span className="task-fault">{userErrorText(row.sku_error)}</span>}
      </p>
      <Table
        size="small"
        rowKey="task_key"
        columns={columns}
        dataSource={row.items}
        pagination={false}
        scroll={{ x: 940 }}
        expandable={
          withLinks.length > 0
            ? {
                rowExpandable: hasLinks,
                expandedRowKeys: withLinks.filter(key => !closed.includes(key)),
                onExpand: (open, { task_key }) =>
                  setClosed(open ? closed.filter(key => key !== task_key) : [...closed, task_key]),
                expandedRowRender: task => <LinksOfStore task={task} liveStatus={liveStatus} />,
              }
            : undefined
        }
      />
    </>
  );
}

/**
 * A task without multi_link and one with an empty list count the same.
 */
function hasLinks({ multi_link }: ListingTaskRow): boolean {
  return (multi_link?.items ?? []).length > 0;
}

/** The stage of a task that waits or has ended only repeats its state. Each link has a step of its own. */
function currentStep(task: ListingTaskRow, liveStatus: LiveStatus): string {
  // With counted links, the summary of the task stands here in place of a step.
  if (countedLinks(task, liveStatus).length > 0) return taskStanding(task, liveStatus).text;
  // The dash stands for a task without an execution, one whose run hasn't started, and one that
  // has a finish time.
  const execution = liveStatus[task.task_key];
  return execution?.run_started && !execution.finished_at ? execution.stage : '—';
}
