export { styleReferences } from './style-references.ts';
