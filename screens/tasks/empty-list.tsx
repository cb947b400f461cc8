/*
 * Fills the place of the product list when there is nothing to list: either the day has no
 * products, or the filters let none through. Both components read the day from the board's state
 * and act through the board, by syncing, navigating or applying a filter. What useEarlierDaysText
 * returns decides much of the wording and which buttons appear, so text and buttons have to be
 * changed together.
 */
import { SyncOutlined } from '@ant-design/icons';
import { ActionButton } from '../kit/actions/index.ts';
import { EmptyState } from '../kit/page/index.ts';
import { useSampleStores } from '../kit/sample-stores.ts';
import { shortDay } from '../kit/short-time.ts';
import { EarlierDayButtons, useEarlierDaysText } from './earlier-days.tsx';
import { NO_FILTER } from './task-filters.tsx';
import { useBoard, useTaskBoard } from './use-board.ts';

/** Shown instead of the products on a day that has none. */
export function EmptyDay() {
  const board = useTaskBoard();
  const taskDate = useBoard(state => state.taskDate);
  const today = useBoard(state => state.today);
  const taskListBusy = useBoard(state => state.taskListBusy);
  const earlierDays = useEarlierDaysText();
  const samples = useSampleStores();
  // Only the seller adds something to the list of example stores, on another page.
  const toListings = samples && !earlierDays;
  // Built once and placed in one of two spots below: before the buttons for earlier days when
  // there is no text about them, after them when there is. It has the 'functional' role only when
  // neither earlier days nor the listing page is the better next step.
  const sync = (
    <ActionButton
      uiRole={earlierDays || toListings ? 'normal' : 'functional'}
      icon={<SyncOutlined />}
      loading={taskListBusy}
      onClick={() => void board.syncTaskList()}
    >
      同步任务
    </ActionButton>
  );
  return (
    <EmptyState
      title={`${taskDate === today ? '今天' : shortDay(taskDate)}没有待处理的任务`}
      text={
        earlierDays ||
        (toListings
          ? '创建了上架任务的商品会出现在这里。没做完的商品，请到“商品填写”继续。'
          : '新增的任务和移出列表的商品，同步后会出现在这里。也可以换一个发布日期查看。')
      }
      actions={
        <>
          {toListings && (
            <ActionButton uiRole="functional" icon={null} onClick={() => void board.navigate('builder')}>
              打开商品填写
            </ActionButton>
          )}
          {!earlierDays && sync}
          <EarlierDayButtons />
          {earlierDays && sync}
        </>
      }
    />
  );
}

/** Shown instead of the products when none of them passes the filters. */
export function NothingFound() {
  const board = useTaskBoard();
  const dayDone = useBoard(state => state.dayDone);
  const earlierDays = useEarlierDaysText();
  // The filter button spreads NO_FILTER first, so no other filter stays set that could still hide
  // published products. Resetting is offered only while the day isn't done.
  return (
    <EmptyState
      title={dayDone ? '当天的商品都已处理完' : '没有符合条件的商品'}
      text={(dayDone && earlierDays) || '已上架的商品默认不显示，在筛选中选择“已上架”即可查看。'}
      actions={
        <>
          {dayDone && <EarlierDayButtons />}
          <ActionButton onClick={() => board.applyTaskFilter({ ...NO_FILTER, phaseFilter: 'success' })}>
            查看已上架商品
          </ActionButton>
          {!dayDone && <ActionButton onClick={() => board.applyTaskFilter(NO_FILTER)}>重置筛选</ActionButton>}
        </>
      }
    />
  );
}
