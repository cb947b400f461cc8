export { columns } from './mapped-columns.ts';
export { OTHER_TEXTS, project, UNBOUND } from './price-draft-skus.ts';
export { calculate } from './price-formula.ts';
export { matrix } from './skus-of-combined-spus.ts';
