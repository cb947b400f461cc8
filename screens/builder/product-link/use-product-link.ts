import { useEffect, useSyncExternalStore } from 'react';
import { ask } from '../../kit/actions/index.ts';
import { createLinkReads, type LinkRead, type LinkReads, NO_LINK } from './read-and-fill.ts';

/** The same for all pages, so that a read goes on when the seller leaves the one that has begun it. */
const linkReads = createLinkReads(ask);

/** The reads, that of this listing, and whether the reading window is busy with another one. */
export function useLinkReads(draft: string): [LinkReads, LinkRead, boolean] {
  const reads = useSyncExternalStore(linkReads.subscribe, linkReads.state);
  const isTaken = Object.entries(reads).some(([id, { since }]) => id !== draft && since);
  return [linkReads, reads[draft] ?? NO_LINK, isTaken];
}

/**
 * What a read brings appears above the field in which the seller may be typing. That field stays where it is: the browser keeps
 * it there, but not while the page is at its upper end.
 */
export function useSteadyField(): void {
  useEffect(
    () =>
      linkReads.subscribe(() => {
        const field = document.activeElement;
        const page = field?.closest('main');
        if (!field || !page || page.scrollTop > 0) return;
        const { top } = field.getBoundingClientRect();
        requestAnimationFrame(() => page.scrollBy(0, field.getBoundingClientRect().top - top));
      }),
    [],
  );
}
