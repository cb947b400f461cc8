export { BuilderImageTool } from './tool.tsx';
export { listingImages } from './use-listing-images.ts';
