/** The SKUs of a draft as a table, and what their two values stand for. */
export { SkuTableEditor } from './editor.tsx';
