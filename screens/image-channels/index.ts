/** The services that make the seller's images, and the keys for them. */
export { ImageChannelDialog } from './dialog.tsx';
export { ImageChannelEditor } from './editor.tsx';
