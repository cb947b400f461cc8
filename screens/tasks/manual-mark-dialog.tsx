/*
 * Lets the seller set the outcome of tasks by hand. The dialog is open while the board's
 * statusRows isn't null; on opening it fixes its candidates and a copy of the board's state, and
 * keeps ticks, scope and note to itself. Marking sends the ticked task keys in one command, then
 * reloads the list and clears statusRows, which removes the dialog. If the command fails, the
 * dialog stays with its error and ticks; if only the reload fails, it closes, because the marks
 * are stored by then.
 */
import { CloseOutlined, StopOutlined } from '@ant-design/icons';
import { Alert, Input, message, Radio, Table, type TableColumnType } from 'antd';
import { useState } from 'react';
import { storeLabel } from '../../contract/stores.ts';
import {
  type LiveStatus,
  type ProductTaskRow,
  TASK_PHASE_LABELS,
  taskItemStatus,
  validMark,
} from '../../contract/task-phases.ts';
import {
  type ListingTaskRow,
  MARKED_CANCELLED,
  MARKED_DONE,
  type ManualStatusRequest,
} from '../../contract/tasks.ts';
import { ActionButton, ActionModal, useFocusAfter } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { FailureAlert } from '../kit/failure-alert.tsx';
import type { BoardState, TaskBoard } from './board/index.ts';
import { pageWord, systemWord, taskStanding } from './state-words.ts';
import { useBoard, useTaskBoard } from './use-board.ts';
import './manual-mark-dialog.css';

/**
 * Without an answer, nobody knows whether the marks were stored. The text asks for the same mark
 * again, which sets the same status once more.
 */
const MARK_LIMIT = { unanswered: '结果未知：状态可能已经修改。请再标记一次。' };

const PRODUCT: TableColumnType<ListingTaskRow> = {
  title: '商品',
  width: 330,
  ellipsis: true,
  render: (_, task) => task.商品标题 || task.商品编码 || '商品',
};

/** The seller marks the results of tasks that only a person can know. This starts nothing. */
export function TaskStatusDialog() {
  const rows = useBoard(({ statusRows }) => statusRows);
  return rows && <OpenDialog rows={rows} />;
}

function OpenDialog({ rows }: { rows: readonly ProductTaskRow[] }) {
  const board = useTaskBoard();
  useFocusAfter();
  // The tasks in the dialog stay the same, even when the list changes meanwhile.
  const [opened] = useState(board.state);
  const [candidates] = useState(() => candidatesOf(rows, opened));
  // Uses the live status from the moment of opening. The texts to filter by and the tasks' own
  // status thus stay in step while the list changes behind the dialog.
  const ownStatus = (task: ListingTaskRow) => statusText(task, opened.liveStatus);
  // These are the rows that the table's filters let through, while `candidates` keeps all of them.
  // "All" therefore means all rows on show.
  const [listed, setListed] = useState(candidates);
  const allKeys = listed.map(({ task_key }) => task_key);
  // A single task needs no choice and is ticked already. With several, nothing is ticked, so the
  // seller has to pick before either mark button works.
  const [chosenKeys, setChosenKeys] = useState(allKeys.length === 1 ? allKeys : []);
  const [scope, setScope] = useState<'chosen' | 'all'>('chosen');
  const [note, setNote] = useState('');
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState('');

  const close = () => board.change({ statusRows: null });
  // Only a failure of the command itself ends in the catch block, because reloadAfterManualStatus
  // handles a failed reload on its own. After a success `saving` stays true on purpose: close()
  // takes the dialog away, and until then nothing can be sent twice.
  const apply = async (status: ManualStatusRequest['status']) => {
    setSaving(true);
    setError('');
    try {
      const mark = { task_keys: chosenKeys, status, note };
      const reply = await invokeInBackground('tasks.manual_status', mark, MARK_LIMIT);
      await reloadAfterManualStatus(board, reply);
      close();
    } catch (failure) {
      setError(userErrorText(failure));
      setSaving(false);
    }
  };

  // Both mark buttons share these, so they are locked together while saving and while nothing is
  // ticked.
  const markButton = {
    loading: saving,
    disabled: chosenKeys.length === 0,
    disabledReason: '请先勾选店铺任务',
  };
  return (
    <ActionModal
      open
      centered
      width={800}
      title="处理任务"
      onCancel={() => saving || close()}
      footer={
        <div className="controls">
          <ActionButton
            icon={<CloseOutlined />}
            disabled={saving}
            disabledReason="正在修改状态，请稍候"
            onClick={close}
          >
            关闭
          </ActionButton>
          <ActionButton
            uiRole="delete"
            icon={<StopOutlined />}
            {...markButton}
            onClick={() => void apply(MARKED_CANCELLED)}
          >
            标记为已取消
          </ActionButton>
          <ActionButton uiRole="primary" {...markButton} onClick={() => void apply(MARKED_DONE)}>
            标记为已完成
          </ActionButton>
        </div>
      }
    >
      <div className="manual-mark-dialog">
        <p>已选 {rows.length} 项任务。请选择本次修改的具体店铺；修改不会启动上架。店铺里的商品也不会下架。</p>
        <Radio.Group
          value={scope}
          disabled={saving}
          options={[
            { value: 'chosen', label: '选择具体店铺' },
            { value: 'all', label: '全部列出的店铺任务' },
          ]}
          onChange={({ target }) => {
            setScope(target.value);
            // Choosing "all" ticks every listed row, and going back to single stores starts again
            // from none.
            setChosenKeys(target.value === 'all' ? allKeys : []);
          }}
        />
        <Table
          virtual
          size="small"
          rowKey="task_key"
          columns={[
            PRODUCT,
            {
              title: '店铺',
              width: 190,
              ellipsis: true,
              render: (_, task) => storeName(task),
              ...filterBy(storeName, candidates),
            },
            {
              title: '系统状态',
              width: 180,
              render: (_, task) => <SystemStatus task={task} own={ownStatus(task)} />,
              ...filterBy(ownStatus, candidates),
            },
          ]}
          dataSource={candidates}
          pagination={false}
          scroll={{ x: 740, y: 240 }}
          onChange={(_page, _filters, _order, { currentDataSource }) => {
            // The table reports here what its filters leave. If they cut five tasks down to three,
            // `listed` holds those three, and "all" then ticks just them.
            setListed(currentDataSource);
            // Only tasks that the seller sees are marked.
            setScope('chosen');
            setChosenKeys([]);
          }}
          rowSelection={{
            columnWidth: 40,
            hideSelectAll: true,
            selectedRowKeys: chosenKeys,
            // The ticks can't change while a mark is being sent, so after a failure they still
            // show what was sent.
            getCheckboxProps: () => ({ disabled: saving }),
            // The keys are strings because rowKey is task_key. Any tick made by hand also ends the
            // "all" scope, even if every row ends up ticked.
            onChange: keys => {
              setScope('chosen');
              setChosenKeys(keys as string[]);
            },
          }}
        />
        <Input.TextArea
          aria-label="状态修改备注"
          placeholder="备注（可选）"
          autoSize={{ minRows: 2, maxRows: 4 }}
          disabled={saving}
          value={note}
          onChange={({ target }) => setNote(target.value)}
        />
        <ul className="manual-mark-hint">
          <li>已取消：以后再启动时，会先询问是否重新发布。</li>
          <li>已完成：店铺已经有这个商品，以后不再启动。要重新上架，请先标记为已取消。</li>
        </ul>
        {candidates.length === 0 && (
          <Alert type="info" showIcon title="尚未确定目标店铺，请先在列表中选择本次店铺范围。" />
        )}
        <FailureAlert failure={error} />
      </div>
    </ActionModal>
  );
}

/** The present state. The task's own status changes only when its execution ends. */
function SystemStatus({ task, own }: { task: ListingTaskRow; own: string }) {
  // Unlike the other columns, this one follows the board as it is now. A live execution comes
  // first, then a running or paused standing; an empty text makes the cell fall back to the status
  // from when the dialog was opened.
  const running = useBoard(({ liveStatus }) => {
    const live = liveStatus[task.task_key];
    if (live?.execution_live) return pageWord(live.display_status);
    // Its links may be running.
    const { phase, text } = taskStanding(task, liveStatus);
    return phase === 'running' || phase === 'paused' ? text : '';
  });
  return running || own;
}

function storeName(task: ListingTaskRow): string {
  return storeLabel(task) || '店铺';
}

/** The status of a task. It also says whether a person has already marked it. */
function statusText(task: ListingTaskRow, liveStatus: LiveStatus): string {
  // A task for which systemWord has no word is shown as waiting. A valid mark adds a suffix, so
  // marked and unmarked tasks with the same status are separate choices in the filter.
  const status = systemWord(task, liveStatus) || TASK_PHASE_LABELS.waiting;
  return validMark(task, liveStatus) ? `${status}（已处理）` : status;
}

/** Filters the tasks by store or state. There is no filter when all tasks are alike. */
function filterBy(
  textOf: (task: ListingTaskRow) => string,
  candidates: readonly ListingTaskRow[],
): TableColumnType<ListingTaskRow> {
  // Tasks in stores A, A and B give two filters, A and B. If all are in A, the empty object adds
  // nothing to the column. The choices come from all candidates, so they don't shrink as rows are
  // filtered out.
  const texts = [...new Set(candidates.map(textOf))].toSorted();
  if (texts.length < 2) return {};
  return {
    filters: texts.map(text => ({ text, value: text })),
    onFilter: (text, task) => textOf(task) === text,
  };
}

/** Tasks that are already decided come last. */
function candidatesOf(
  rows: readonly ProductTaskRow[],
  { chosenStoreIds, liveStatus }: BoardState,
): ListingTaskRow[] {
  // A product with a single task is always listed. Otherwise the store must be among the product's
  // completion stores or the chosen ones: with tasks in s1, s2 and s3, completion store s1 and
  // chosen store s2, the task in s3 is left out.
  const tasks = rows.flatMap(({ items, completion_store_ids }) => {
    const stores = [...(completion_store_ids ?? []), ...chosenStoreIds];
    return items.filter(item => items.length === 1 || stores.includes(item.store_record_id));
  });
  const isDone = (task: ListingTaskRow) => taskItemStatus(task, liveStatus) === 'success';
  // Two passes with opposite tests keep each task exactly once, and the order within each group
  // stays as it was.
  return [...tasks.filter(task => !isDone(task)), ...tasks.filter(isDone)];
}

/** The marks are stored now. When the list can't be read again, the seller doesn't have to send them again. */
async function reloadAfterManualStatus(board: TaskBoard, { running }: { running: boolean }): Promise<void> {
  // Shown before the reload, so the seller learns that the marks are stored even if the list is
  // slow or fails. When something is still running, the text warns that a product already
  // submitted may be published anyway.
  void message.info(
    running ? '状态已修改，正在执行的任务会在当前步骤后停止；已提交的商品仍可能发布' : '状态已修改',
  );
  // The dialog waits for the task list but not for the schedules, which are refreshed only after
  // the list was read.
  try {
    await board.reloadTasks();
    void board.refreshSchedules();
  } catch (failure) {
    // Reports the failure instead of passing it on. If it were thrown, the dialog would stay open
    // with an error, as though the marks had not been stored.
    void message.error(`状态已保存，但任务列表没有刷新：${userErrorText(failure)}`);
  }
}
