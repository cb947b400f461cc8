export { ImageMaterialsCard } from './card.tsx';
