/** The SKUs of a draft as a table, and the names of their two specs. */
export { askForBatchTools, BatchToolsButton, type ShownTools, useBatchTools } from './batch-tools.tsx';
export { SkuTableEditor } from './editor.tsx';
