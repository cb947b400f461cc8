export { costFor } from './costs.ts';
export { prepare, revise } from './preview.ts';
export { applyRows } from './row-edits.ts';
export { expandedRows, rowKey, templateRows } from './rows.ts';
export { finalValues, normalizeSkuFacts, sourceSpecs } from './spec-texts.ts';
