import { useState } from 'react';
import { storeCode, storeName } from '../../contract/stores.ts';
import { taskItemStatus } from '../../contract/task-phases.ts';
import { MultiLinkGenerateDialog, type TaskStore } from '../multilink/index.ts';
import type { Product } from './board/index.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

/** Several links are made from one product. */
export function LinksDialog() {
  const recordId = useBoard(({ linksRecordId }) => linksRecordId);
  return recordId && <OpenDialog key={recordId} recordId={recordId} />;
}

function OpenDialog({ recordId }: { recordId: string }) {
  const board = useTaskBoard();
  // The list behind the dialog may change meanwhile.
  const [taskStores] = useState(() => storesOf(board.state().products[recordId]));
  return (
    <MultiLinkGenerateDialog
      parentRecordId={recordId}
      taskStores={taskStores}
      onClose={() => board.change({ linksRecordId: '' })}
    />
  );
}

function storesOf(product: Product | undefined): TaskStore[] {
  if (!product) return [];
  return product.row.items.map(task => ({
    store_record_id: task.store_record_id,
    store_name: storeName(task),
    code: storeCode(task),
    published: taskItemStatus(task, product.liveStatus) === 'success',
  }));
}
