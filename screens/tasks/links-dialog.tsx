/*
 * Opens the dialog for making several links while the board holds a linksRecordId, and hands it
 * the product's stores. Closing clears that id; going on to publish also switches to the 'multi'
 * tab and passes on the plan, in one change.
 */
import { storeCode, storeName } from '../../contract/stores.ts';
import { isInStore } from '../../contract/task-phases.ts';
import { MultiLinkGenerateDialog, type TaskStore } from '../rounds/index.ts';
import type { Product } from './board/index.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

/** The dialog in which several links are made from one product. */
export function LinksDialog() {
  const board = useTaskBoard();
  const recordId = useBoard(({ linksRecordId }) => linksRecordId);
  return (
    recordId && (
      <MultiLinkGenerateDialog
        key={recordId}
        parentRecordId={recordId}
        taskStores={storesOf(board.state().products[recordId])}
        onClose={() => board.change({ linksRecordId: '' })}
        toPublish={planId => board.change({ linksRecordId: '', tab: 'multi', roundToPublish: planId })}
      />
    )
  );
}

/**
 * A record id without a loaded product gives an empty list. Whether a store counts as published is
 * judged with the live status too, not by the task alone.
 */
function storesOf(product: Product | undefined): TaskStore[] {
  if (!product) return [];
  return product.row.items.map(task => ({
    store_record_id: task.store_record_id,
    store_name: storeName(task),
    code: storeCode(task),
    published: isInStore(task, product.liveStatus),
  }));
}
