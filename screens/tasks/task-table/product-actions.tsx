/*
 * Renders the buttons and the menu of a product's row. Most actions only set a field on the board,
 * such as detailsRecordId, while dismissing and copying call functions of their own. A click looks
 * its action up in MENU by the key of the item, so both lists must use the same keys; an unknown
 * key does nothing.
 */
import type { MenuProps } from 'antd';
import { RowActions, RowButton, RowMenu } from '../../kit/page/index.ts';
import { isIdle } from '../allowed-actions.ts';
import type { Product, TaskBoard } from '../board/index.ts';
import { dismissTaskRows, isDismissible, NOT_DISMISSIBLE } from '../dismiss-products.ts';
import { useBoard, useTaskBoard } from '../use-board.ts';
import { copyAsNewTask } from './copy-task.ts';

/** The actions in a row's menu. Each shows its own result. */
const MENU: Record<string, (board: TaskBoard, product: Product) => unknown> = {
  links: (board, { row }) => board.change({ linksRecordId: row.record_id }),
  mark: (board, { row }) => board.change({ statusRows: [row] }),
  dismiss: (board, { row }) => dismissTaskRows(board, [row.record_id]),
  details: (board, { row }) => board.change({ detailsRecordId: row.record_id }),
  // Replaces the selection instead of adding to it: with a and b ticked, choosing this on b leaves
  // b alone.
  select: (board, { row }) => board.change({ selectedRecordIds: [row.record_id] }),
  copy: copyAsNewTask,
};

export function ProductActions({ product }: { product: Product }) {
  const board = useTaskBoard();
  const idle = useBoard(isIdle);
  // Empty while the board is idle, which lets the title of the dismiss entry fall through to
  // NOT_DISMISSIBLE.
  const blocked = useBoard(state => (isIdle(state) ? '' : state.startBlockedReason));
  // True while any product is being copied, so a copy of one row disables the entry in the others
  // too.
  const copying = useBoard(state => state.copyingRecordId !== '');
  const { record_id, 任务编号, 商品编码 } = product.row;
  const name = 任务编号 || 商品编码;

  const dismissible = isDismissible(product.phase);
  const items: MenuProps['items'] = [
    { key: 'links', label: '生成多个链接' },
    { key: 'mark', label: '处理任务' },
    {
      key: 'dismiss',
      label: '移出列表',
      disabled: !idle || !dismissible,
      title: blocked || (dismissible ? '' : NOT_DISMISSIBLE),
    },
    { key: 'details', label: '查看各店铺执行详情' },
    { key: 'select', label: '只勾选此商品', disabled: !idle, title: blocked },
    { key: 'copy', label: '复制为新任务', disabled: !idle || copying, title: blocked },
  ];
  return (
    <RowActions>
      <RowButton aria-label={`详情 ${name}`} onClick={() => board.change({ detailsRecordId: record_id })}>
        详情
      </RowButton>
      <RowButton onClick={() => board.change({ skuRecordId: record_id })}>SKU资料</RowButton>
      <RowMenu name={name} menu={{ items, onClick: ({ key }) => void MENU[key]?.(board, product) }} />
    </RowActions>
  );
}
