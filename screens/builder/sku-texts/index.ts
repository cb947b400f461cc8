/** Changes the texts of many SKUs at once. */
export { SkuCopyEditor } from './editor.tsx';
export { BuilderSkuCopyPanel } from './panel.tsx';
export type { RunSkuCopy, SkuCopyHost } from './product.ts';
