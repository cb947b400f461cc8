/** Small tools that work on the open draft: the seller sees what they propose, and nothing changes before the OK. */
export { AutoTidyTool } from './auto-tidy.tsx';
export { BuilderPriceTool } from './price-tool.tsx';
export { BuilderTitleTool } from './title-tool.tsx';
