export { BuilderImageTool } from './tool.tsx';
export { listingImages, useImageUnderWay } from './use-listing-images.ts';
