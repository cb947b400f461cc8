export { LinkCard } from './card.tsx';
export { useLinkReads } from './use-link-reads.ts';
