/** The SKUs of a draft as a table, and the names of their two specs. */
export { SkuTableEditor } from './editor.tsx';
export { SpecTypeNamesEditor } from './spec-type-names.tsx';
export { TextCell } from './text-cell.tsx';
