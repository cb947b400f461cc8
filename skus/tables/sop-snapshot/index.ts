export { read } from './check-table.ts';
export { matrix } from './skus-of-one-spu.ts';
