/*
 * Draws the links of one round as a table, with a line for each link and a column for each store.
 * The row comes in from outside, while the ticks and the logins are read from the contexts of the
 * table. Clicks go back to the shared table object, which is where ticking, retrying, settling and
 * cancelling are handled. Nothing here keeps a state of its own, so what is shown changes only
 * with the row or those contexts.
 */
import { Checkbox } from 'antd';
import { memo, useContext } from 'react';
import type {
  MultiLinkExecution,
  MultiLinkLink,
  MultiLinkTaskRow,
  RoundStore,
} from '../../../contract/rounds/publishing.ts';
import { ActionButton, useFocusInPlace } from '../../kit/actions/index.ts';
import { ListTime } from '../../kit/list-time.tsx';
import { StatusTag } from '../../kit/state-colors.tsx';
import { Reason } from './reason.tsx';
import { closedReason, executionLabel, ROUND_PHASE_TONES, storeLabel } from './state-labels.ts';
import { LoginContext, useRoundsTable, useTableState } from './use-table.ts';

/** Below the row of a round: how each link does in each store. */
export function LinksPart({ row }: { row: MultiLinkTaskRow }) {
  const table = useRoundsTable();
  // The name repeats the id of the section below, and plan_id keeps the sections of several rounds
  // apart.
  const place = useFocusInPlace(`links-${row.plan_id}`);
  const { plan_id, state, latest_task, links, stores, cancellable, product_code } = row;
  // One reason for the whole round: it disables each checkbox and serves as its tooltip. Below the
  // table it is written out only when there is no button to cancel.
  const closed = closedReason(row);
  return (
    // After a dialog whose button has gone, the seller goes on in this section.
    <section id={`links-${plan_id}`} aria-label={`${product_code}的链接`}>
      <div ref={place} className="round-links">
        <table className="plain-table">
          <thead>
            <tr>
              <th scope="col">链接</th>
              {stores.map(store => (
                <th key={store.store_record_id} scope="col" title={storeLabel(store)}>
                  {storeLabel(store)}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {links.map(link => (
              <LinkLine
                key={link.link_id}
                plan_id={plan_id}
                link={link}
                stores={stores}
                closed={closed}
                isGenerating={state === 'generating'}
              />
            ))}
          </tbody>
        </table>
        {latest_task?.started_at && (
          <div className="controls task-secondary">
            <span>
              <ListTime time={latest_task.started_at} /> 启动 · 已处理 {latest_task.handled}/
              {latest_task.total}
              {closed && !cancellable && ` · ${closed}`}
            </span>
            {cancellable && (
              <ActionButton size="small" uiRole="delete" icon={null} onClick={() => table.cancel(row)}>
                取消这次执行
              </ActionButton>
            )}
          </div>
        )}
      </div>
    </section>
  );
}

interface LineProps {
  plan_id: string;
  link: MultiLinkLink;
  /**
   * The same list, in the same order, as in the table head. The cells line up with their stores
   * only because of this.
   */
  stores: readonly RoundStore[];
  /** Why no link of the round can be ticked. Empty when they can. */
  closed: string;
  /**
   * While the round is still being made, missing content is expected, so what blocks the link is
   * shown in the quiet style instead of as a warning.
   */
  isGenerating: boolean;
}

/**
 * memo skips a line whose props are the same by shallow comparison. A changed link therefore has
 * to arrive as a new object, since one changed in place would not be drawn again. The table state
 * read inside still updates the line by itself.
 */
const LinkLine = memo(({ plan_id, link, stores, closed, isGenerating }: LineProps) => {
  const table = useRoundsTable();
  const { link_id, display_index, title, active, startable, content_blocker, executions } = link;
  // The state holds the links that are left out, not those that are chosen, so a round without an
  // entry has all its startable links ticked. With ['b'] left out, a startable link a is ticked
  // and b is not. A link that can't be started is unticked in either case.
  const isLeftOut = useTableState(({ leftOut }) => leftOut[plan_id]?.includes(link_id) ?? false);
  return (
    <tr>
      <th scope="row">
        <Checkbox
          checked={startable && !isLeftOut}
          disabled={closed !== '' || !startable}
          title={closed}
          onChange={({ target }) => table.chooseLink(plan_id, link_id, target.checked)}
        >
          链接 {display_index}
        </Checkbox>
        {!active && <StatusTag kind="neutral">已停用</StatusTag>}
        <div className="task-secondary round-link-title" title={title}>
          {title || '标题待生成'}
        </div>
        {active && title && content_blocker && (
          <div className={isGenerating ? 'task-secondary' : 'round-warning'}>{content_blocker}</div>
        )}
      </th>
      {stores.map(({ store_record_id, code, store_name }) => {
        // Matched by the id of the store, so the order of the executions doesn't matter. Without a
        // match the cell says that the link hasn't been started, or shows a dash if it is switched
        // off.
        const execution = executions.find(execution => execution.store_record_id === store_record_id);
        return (
          <td key={store_record_id}>
            {execution ? (
              <Execution
                plan_id={plan_id}
                execution={execution}
                name={`链接 ${display_index} ${code || store_name}`}
              />
            ) : (
              <span className="task-secondary">{active ? '未启动' : '—'}</span>
            )}
          </td>
        );
      })}
    </tr>
  );
});

interface ExecutionProps {
  plan_id: string;
  execution: MultiLinkExecution;
  /** Of the link and the store: other stores can have the same buttons. */
  name: string;
}

/** A link in a store, with the way out when something is wrong. */
function Execution({ plan_id, execution, name }: ExecutionProps) {
  const table = useRoundsTable();
  const { execution_id, state, goods_id, error } = execution;
  // A text for this execution, or undefined when there is none. If present, it takes the place of
  // the error and is shown as pending instead of in the state of the execution. It needs an error
  // to replace: without one, no reason appears at all.
  const loggedInSince = useContext(LoginContext).since[execution_id];
  return (
    <>
      <div className="controls">
        <StatusTag kind={ROUND_PHASE_TONES[state]}>{executionLabel(state)}</StatusTag>
        {goods_id && <span className="task-secondary">{goods_id}</span>}
        {state === 'failed' && (
          <ActionButton
            size="small"
            icon={null}
            aria-label={`重试 ${name}`}
            onClick={() => table.retry(execution)}
          >
            重试
          </ActionButton>
        )}
        {state === 'uncertain' && (
          <ActionButton
            size="small"
            icon={null}
            aria-label={`核对结果 ${name}`}
            onClick={() => table.change({ settling: { plan_id, execution_id } })}
          >
            核对结果
          </ActionButton>
        )}
      </div>
      {error && <Reason state={loggedInSince ? 'pending' : state} text={loggedInSince ?? error} />}
    </>
  );
}
