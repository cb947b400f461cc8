/*
 * Offers bulk actions on the products ticked in the task list. One table holds the label, the
 * condition and the effect of each action; the menu renders from it and looks the clicked key up
 * in it again. Conditions are evaluated on the board state, whereas an action gets the board
 * itself and reads or changes its state at the time of the click.
 */
import { DownOutlined } from '@ant-design/icons';
import { MenuButton } from '../kit/actions/index.ts';
import { allowed, isIdle } from './allowed-actions.ts';
import type { BoardState, TaskBoard } from './board/index.ts';
import { dismissTaskRows, NOT_DISMISSIBLE } from './dismiss-products.ts';
import { validateSelection } from './precheck-selection.ts';
import { openScheduleDialog } from './schedules/index.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

interface SelectionAction {
  label: string;
  allowed(state: BoardState): boolean;
  /** Why it is disabled. Empty when that is for the same reason as the buttons above the list. */
  reason?: string;
  /** Reports its own outcome. */
  run(board: TaskBoard): unknown;
}

/** The actions for the selected products, in the order of the menu. */
export const ACTIONS: Readonly<Record<string, SelectionAction>> = {
  mark: { label: '修改任务状态', allowed: allowed.markSelection, run: markSelection },
  dismiss: {
    label: '移出失败和已取消的商品',
    allowed: allowed.dismissSelection,
    reason: NOT_DISMISSIBLE,
    // Passes dismissibleIds instead of the whole selection, so selected products that are not in
    // that list are not handed on.
    run: board => dismissTaskRows(board, board.state().dismissibleIds),
  },
  precheck: {
    label: '数据预检',
    allowed: allowed.precheck,
    run: board => validateSelection(board),
  },
  schedule: {
    label: '定时启动',
    allowed: allowed.scheduleSelection,
    run: openScheduleDialog,
  },
  start: {
    label: '启动',
    allowed: allowed.startSelection,
    run: board => board.openStartDialog(),
  },
  clear: {
    label: '取消勾选',
    allowed: allowed.clearSelection,
    run: board => board.change({ selectedRecordIds: [] }),
  },
};

export function SelectionMenu() {
  const board = useTaskBoard();
  const selected = useBoard(state => state.selectedRecordIds.length);
  // With nothing closed, the text is empty and the split gives one empty string, which matches no
  // key. With "mark start", those two entries are disabled.
  const closed = useBoard(closedActions).split(' ');
  const blocked = useBoard(state => state.startBlockedReason);
  const idle = useBoard(isIdle);
  // An action's own reason shows only while the board is idle. Otherwise, or when the action has
  // none, the tooltip gives the general reason why starting is blocked.
  const items = Object.entries(ACTIONS).map(([key, { label, reason }]) => ({
    key,
    label,
    disabled: closed.includes(key),
    title: closed.includes(key) ? (idle && reason) || blocked : '',
  }));
  return (
    <>
      <span>已选 {selected} 个商品</span>
      <MenuButton
        icon={<DownOutlined />}
        iconPlacement="end"
        disabled={selected === 0}
        disabledReason="请先勾选商品"
        menu={{ items, onClick: ({ key }) => void ACTIONS[key]?.run(board) }}
      >
        批量操作
      </MenuButton>
    </>
  );
}

/** The keys in one text. It stays the same while nothing changes. */
function closedActions(state: BoardState): string {
  const closed = Object.entries(ACTIONS).filter(([, action]) => !action.allowed(state));
  // Joining with a space requires that no key in ACTIONS contains one, or the split in the menu
  // would break it up.
  return closed.map(([key]) => key).join(' ');
}

export function markSelection(board: TaskBoard): void {
  const { selectedRecordIds, products } = board.state();
  // A selected id without a loaded product or row yields an empty list, which flatMap drops, so
  // statusRows has no gaps.
  board.change({ statusRows: selectedRecordIds.flatMap(id => products[id]?.row ?? []) });
}
