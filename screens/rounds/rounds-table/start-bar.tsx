/*
 * Shows what a start would publish and begins it, at once or at a set time. The ticked rounds and
 * the links left out come from the table's state, the chosen stores from the page. chosenStart
 * turns them into the counts and the obstacle, and that one text decides both whether the buttons
 * work and what the seller reads beside them. The stores on offer are gathered from the rounds
 * themselves.
 */
import { PlayCircleOutlined } from '@ant-design/icons';
import { useRef } from 'react';
import { localDay } from '../../../contract/days.ts';
import type { StartMode } from '../../../contract/rounds/publishing.ts';
import { ActionButton, focusPart, useFocusReturn } from '../../kit/actions/index.ts';
import { DateField } from '../../kit/date-field.tsx';
import { StoreSelect } from '../../kit/store-select.tsx';
import { LastFailure } from '../last-failure.tsx';
import type { MultiLinkTaskTableProps } from './index.tsx';
import { chosenStart, commonStores, isIn } from './links-to-start.ts';
import { storeLabel } from './state-labels.ts';
import type { RoundsTableState } from './table.ts';
import { useRoundsTable, useTableState } from './use-table.ts';

type Props = Pick<MultiLinkTaskTableProps, 'chosenStores' | 'onStoresChange'>;

/** Starts what is ticked. It stays at the lower edge of the window. */
export function StartBar({ chosenStores, onStoresChange }: Props) {
  const table = useRoundsTable();
  const rounds = useTableState(state => state.rounds);
  const ticked = useTableState(state => state.ticked);
  const leftOut = useTableState(state => state.leftOut);
  const startTime = useTableState(state => state.startTime);
  const starting = useTableState(state => state.starting);
  const failure = useTableState(state => state.failure);
  const bar = useRef<HTMLDivElement>(null);
  const focused = useFocusReturn(starting !== null);

  const options = storeOptions({ rounds, ticked });
  // The page can hold stores that none of these rounds has. Only those on offer are shown, counted
  // and started, while the rest survive a change: with A, B and C chosen and A, B and D on offer,
  // A and B are shown, and picking A and D reports A, D and C.
  const shown = chosenStores.filter(id => options.some(({ value }) => value === id));
  // A task is one link in one store. Two links for two stores, with one link already up in one of
  // them, make 2 links, 2 stores and 3 tasks.
  const { links, tasks, store_record_ids, obstacle } = chosenStart({ rounds, ticked, leftOut }, shown);
  // Both buttons are locked during a start, but only the one that was pressed shows that it is
  // loading. The text about the running start goes before the obstacle.
  const button = (mode: StartMode) => ({
    loading: starting === mode,
    disabled: starting !== null || obstacle !== '',
    disabledReason: starting ? '正在处理任务，请稍候' : obstacle,
    onClick: () => {
      // After a start there is nothing left to press.
      focused.current = () => {
        focusPart(bar.current);
        return null;
      };
      // Gets the shown stores and not chosenStores, so that the start covers just what the bar has
      // counted.
      void table.start(mode, shown);
    },
  });
  return (
    <div ref={bar} className="rounds-foot">
      {failure && <LastFailure title={`${failure.action}没有成功`} reason={failure.reason} />}
      <div className="controls task-footer">
        <StoreSelect
          label="发布店铺"
          placeholder="选择发布店铺"
          options={options}
          all={commonStores({ rounds, ticked })}
          value={shown}
          // The stores of other products stay chosen for them.
          change={ids => onStoresChange([...ids, ...chosenStores.filter(id => !shown.includes(id))])}
        />
        {ticked.length > 0 && (
          <span className={`rounds-chosen ${obstacle ? 'round-warning' : 'task-secondary'}`}>
            {obstacle || `${links} 个链接 · ${store_record_ids.length} 家店铺 · 共 ${tasks} 条任务`}
          </span>
        )}
        <div className="controls-end">
          <DateField
            label="定时启动时间"
            placeholder="定时启动时间"
            withTime
            disabled={starting !== null}
            value={startTime}
            earliest={localDay(new Date())}
            change={startTime => table.change({ startTime })}
          />
          <ActionButton {...button('定时')}>定时启动</ActionButton>
          <ActionButton uiRole="primary" icon={<PlayCircleOutlined />} {...button('立即')}>
            启动
          </ActionButton>
        </div>
      </div>
    </div>
  );
}

/** The stores of the day's rounds. The label says which of them have everything that is ticked. */
function storeOptions({ rounds, ticked }: Pick<RoundsTableState, 'rounds' | 'ticked'>) {
  const rows = Object.values(rounds ?? {});
  // The map keeps one entry per store, however many rounds name it. The place in the list comes
  // from the first round with that store, the name and code from the last.
  const stores = new Map(rows.flatMap(row => row.stores).map(store => [store.store_record_id, store]));
  const links = rows
    .filter(({ plan_id }) => ticked.includes(plan_id))
    .flatMap(row => row.links.filter(({ active }) => active));
  return [...stores.values()].map(store => {
    // The check for links is needed because every is true for an empty list: with nothing ticked,
    // each store would otherwise be marked as having everything. One active link without a success
    // in the store is enough to drop the mark, even if the seller has left that link out.
    const hasAll = links.length > 0 && links.every(link => isIn(link, store.store_record_id));
    return { value: store.store_record_id, label: `${storeLabel(store)}${hasAll ? '（已上架）' : ''}` };
  });
}
