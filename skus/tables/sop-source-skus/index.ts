export { calculate } from './calculate.ts';
export { columns } from './columns.ts';
export { matrix } from './matrix.ts';
export { OTHER_TEXTS, project, UNBOUND } from './price-draft-skus.ts';
