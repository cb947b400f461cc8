export { LinkCard } from './card.tsx';
