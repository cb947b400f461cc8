export interface TaskStore {
  store_record_id: string;
  store_name: string;
  code: string;
  published: boolean;
}

/** From a product of the day, the seller has several listings made, or opens those that were made before. */
export function MultiLinkGenerateDialog(_: {
  parentRecordId: string;
  taskStores: TaskStore[];
  onClose(): void;
}) {
  return null;
}
