export { BuilderImageTool } from './tool.tsx';
export { listingImages, useImageUnderWay } from './use-ordered-images.ts';
