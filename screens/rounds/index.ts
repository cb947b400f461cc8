/** Several listings that are made from one product. */
export { MultiLinkGenerateDialog } from './new-round/dialog.tsx';
export type { TaskStore } from './new-round/store-choices.ts';
export { MultiLinkTaskTable } from './rounds-table/index.tsx';
