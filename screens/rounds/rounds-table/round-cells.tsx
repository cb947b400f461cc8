/*
 * Draws the cells for one round: the product with its tick, the state, the count of chosen links
 * and the actions. RoundCell gets only a plan id, looks the row up in the table's state and hands
 * it to the cell component it was given, so a cell can rely on having a row. Which rounds are
 * ticked, unfolded or wanted is kept in the table's state and not in the cells. A click calls a
 * method of the table object, and what has changed comes back through the useTableState selectors.
 */
import { CloseOutlined, DownOutlined, UpOutlined } from '@ant-design/icons';
import { Checkbox } from 'antd';
import { type ComponentType, type RefObject, useContext, useEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import type { MultiLinkTaskRow } from '../../../contract/rounds/publishing.ts';
import { ActionButton, focusPart, useFocusInPlace } from '../../kit/actions/index.ts';
import { FirstImage } from '../../kit/first-images.tsx';
import { ListTime } from '../../kit/list-time.tsx';
import { RowActions, RowButton, RowMenu } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { chosenLinks } from './links-to-start.ts';
import { Reason } from './reason.tsx';
import { closedReason, ROUND_PHASE_LABELS, ROUND_PHASE_TONES, storeProgress } from './state-labels.ts';
import { LoginContext, useRoundsTable, useTableState } from './use-table.ts';

interface Props {
  row: MultiLinkTaskRow;
}

/** Is drawn again when something in its round changes, without the table around it. */
export function RoundCell({ planId, Cell }: { planId: string; Cell: ComponentType<Props> }) {
  // Undefined while nothing has been read, and also when the round is no longer among the rounds;
  // the cell then draws nothing instead of failing on a missing row.
  const row = useTableState(({ rounds }) => rounds?.[planId]);
  return row && <Cell row={row} />;
}

/**
 * The tick is looked up by plan_id in the shared list, so it doesn't depend on the place of the
 * row. A round that isn't startable can't be clicked, and closedReason supplies the tooltip of the
 * checkbox.
 */
export function ProductCell({ row }: Props) {
  const table = useRoundsTable();
  const isTicked = useTableState(({ ticked }) => ticked.includes(row.plan_id));
  const place = useWantedRound(row);
  return (
    <div className="task-product" ref={place}>
      <Checkbox
        aria-label={`选择 ${row.product_code} ${row.title}`}
        checked={isTicked}
        disabled={!row.startable}
        title={closedReason(row)}
        onChange={({ target }) => table.tick(row.plan_id, target.checked)}
      />
      <FirstImage row={row} />
      <div>
        {/* A product can have several rounds. */}
        <div className="task-secondary">
          {row.product_code} · <ListTime time={row.created_at} /> {row.copied ? '复制' : '生成'}
        </div>
        <div className="task-two-lines" title={row.title}>
          {row.title || '商品'}
        </div>
      </div>
    </div>
  );
}

/** Leads the seller to a round that they come from, or want to publish next. */
function useWantedRound({ plan_id }: MultiLinkTaskRow): RefObject<HTMLDivElement | null> {
  const table = useRoundsTable();
  const place = useRef<HTMLDivElement>(null);
  const isWanted = useTableState(({ wanted }) => wanted === plan_id);
  // Clearing the wish first makes it a single event: the change turns isWanted to false, the
  // effect runs once more and stops at its first line. If the wish stayed, a cell mounted again
  // later would scroll the page and take the focus once more. The scrolling comes before the
  // focus, so that the round is in the middle of the window when it gets it.
  useEffect(() => {
    if (!isWanted) return;
    table.change({ wanted: '' });
    place.current?.scrollIntoView({ block: 'center' });
    focusPart(place.current);
  }, [table, isWanted]);
  return place;
}

export function StateCell({ row }: Props) {
  const table = useRoundsTable();
  const isUnfolded = useTableState(({ unfolded }) => unfolded.includes(row.plan_id));
  // Holds the time of the last run whose note was closed, not a mere yes or no. The note is hidden
  // only while last_run.at equals it, so a later run with another time shows its note again.
  const closedRun = useTableState(({ closedRuns }) => closedRuns[row.plan_id]);
  const { plan_id, state, scheduled_at, content_blocker, blocker, last_run } = row;
  const place = useFocusInPlace(`state-${plan_id}`);
  const { missing: missingLogins, wayOut } = useContext(LoginContext);
  // The executions of all links together, since one login that is missing for any of them is
  // enough to show the way out, and it is shown once for the round, not once for each execution.
  const executions = row.links.flatMap(({ executions }) => executions);
  // What is still being made isn't missing.
  const missing = state === 'inactive' || state === 'generating' ? '' : content_blocker;
  // The button to focus is in the unfolded part, which isn't in the document before that.
  // flushSync makes React draw it at once; without it the query on the next line would run too
  // early, find nothing and leave the focus where it was. The query takes the first match, so with
  // several unclear links the seller begins at the top one.
  const check = () => {
    flushSync(() => table.unfold(plan_id, true));
    document.querySelector<HTMLElement>(`#links-${plan_id} [data-action-label^=核对结果]`)?.focus();
  };
  // A waiting round that lacks content gets the warning tag in place of its own label. In other
  // states the tag keeps the state, and the lacking content is told only in the text below. The
  // blocker takes the tone of the round's state, except that a planned round borrows that of
  // pending.
  return (
    <div className="round-state" ref={place}>
      <div className="controls">
        {missing && state === 'waiting' ? (
          <StatusTag kind="warning">待补齐</StatusTag>
        ) : (
          <StatusTag kind={ROUND_PHASE_TONES[state]}>{ROUND_PHASE_LABELS[state]}</StatusTag>
        )}
        {scheduled_at && (
          <span>
            <ListTime time={scheduled_at} /> 启动
          </span>
        )}
        {state === 'uncertain' && !isUnfolded && (
          <ActionButton size="small" uiRole="functional" icon={null} onClick={check}>
            去核对
          </ActionButton>
        )}
        {executions.some(({ execution_id }) => missingLogins.includes(execution_id)) && wayOut}
        {last_run && last_run.at !== closedRun && (
          <span className="task-secondary round-last-run">
            <span title={last_run.result}>
              上次 <ListTime time={last_run.at} /> · {last_run.result}
            </span>
            <ActionButton
              type="text"
              size="small"
              icon={<CloseOutlined />}
              onClick={() => table.closeLastRun(plan_id)}
            >
              关闭
            </ActionButton>
          </span>
        )}
      </div>
      <div className="round-stores">
        {storeProgress(row).map(({ store, text, tone }) => (
          <span
            key={store.store_record_id}
            title={store.store_name}
            style={{ color: `var(--result-${tone})` }}
          >
            {store.code || store.store_name} {text}
          </span>
        ))}
      </div>
      {scheduled_at && <div className="task-secondary">到点时软件和店铺浏览器须保持打开并已登录</div>}
      {missing && <div className="round-warning">{missing}</div>}
      {blocker && <Reason state={state === 'planned' ? 'pending' : state} text={blocker} />}
    </div>
  );
}

export function LinksCell({ row }: Props) {
  const table = useRoundsTable();
  const isUnfolded = useTableState(({ unfolded }) => unfolded.includes(row.plan_id));
  // The selector answers the number, because chosenLinks builds a new array at each call, which
  // never equals the one before. The two numbers on the button count different things: of five
  // links with four active, three startable and one of these left out, it reads 2/4.
  const chosen = useTableState(({ leftOut }) => chosenLinks(row, leftOut).length);
  return (
    <ActionButton
      type="text"
      size="small"
      className="round-unfold"
      aria-expanded={isUnfolded}
      aria-controls={`links-${row.plan_id}`}
      icon={isUnfolded ? <UpOutlined /> : <DownOutlined />}
      iconPlacement="end"
      onClick={() => table.unfold(row.plan_id, !isUnfolded)}
    >
      已选 {chosen}/{row.links.filter(({ active }) => active).length}
    </ActionButton>
  );
}

export function ActionsCell({ row }: Props) {
  const table = useRoundsTable();
  const place = useFocusInPlace(`round-${row.plan_id}`);
  // The two flags decide how cancelling is offered. With cancellable alone it is a plain button;
  // with both, pausing takes the button and cancelling moves into the menu; with controllable
  // alone there is only pausing. With neither, the details remain.
  const { plan_id: planId, record_id: parentRecordId, controllable, cancellable, state, product_code } = row;
  const isPaused = state === 'paused';
  return (
    <div ref={place}>
      <RowActions>
        <RowButton
          aria-label={`详情 ${product_code}`}
          onClick={() => table.change({ openRound: { planId, parentRecordId } })}
        >
          详情
        </RowButton>
        {controllable && (
          <RowButton key="pause" onClick={() => table.pause(row, !isPaused)}>
            {isPaused ? '继续' : '暂停'}
          </RowButton>
        )}
        {cancellable && !controllable && <RowButton onClick={() => table.cancel(row)}>取消</RowButton>}
        {cancellable && controllable && (
          <RowMenu
            name={product_code}
            menu={{ items: [{ key: 'cancel', label: '取消这次执行' }], onClick: () => table.cancel(row) }}
          />
        )}
      </RowActions>
    </div>
  );
}
