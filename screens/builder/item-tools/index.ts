/** Tools that propose changes of the open draft. Nothing changes until the seller accepts. */
export { AutoTidyTool } from './auto-tidy.tsx';
export { BuilderPriceTool } from './price-tool.tsx';
export { BuilderTitleTool } from './title-tool.tsx';
