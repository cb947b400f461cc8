/** Changes the texts of many SKUs at once. */
export { SkuCopyEditor } from './editor.tsx';
export type { RunSkuCopy, SkuCopyHost, SkuCopyJob } from './host.ts';
export { BuilderSkuCopyPanel } from './panel.tsx';
