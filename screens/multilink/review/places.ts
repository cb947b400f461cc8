import { focusPart } from '../../kit/actions/index.ts';

/** The id of the element with a link, to which the notices lead. */
export function linkPlace(linkId: string): string {
  return `round-${linkId}`;
}

/** Takes the seller to a link. */
export function goToLink(linkId: string): void {
  const part = document.getElementById(linkPlace(linkId));
  part?.scrollIntoView({ block: 'start' });
  focusPart(part);
}

/** Where the seller goes on when a button that has changed the link is gone. */
export function changesPlace(linkId: string): string {
  return `changes-${linkId}`;
}
