export { matrix } from './matrix.ts';
export { read } from './read.ts';
