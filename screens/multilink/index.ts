/** Several listings that are made from one product. */
export { MultiLinkGenerateDialog, type TaskStore } from './new-round/dialog.tsx';
