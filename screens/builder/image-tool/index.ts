export { BuilderImageTool } from './tool.tsx';
