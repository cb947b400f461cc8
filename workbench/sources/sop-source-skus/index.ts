export { calculate } from './calculate.ts';
export { columns } from './columns.ts';
export { matrix } from './matrix.ts';
export { project } from './project.ts';
