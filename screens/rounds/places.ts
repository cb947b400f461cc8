import { focusPart } from '../kit/actions/index.ts';

/** The id of the element with a link, to which the notices lead. */
export function linkPlace(linkId: string): string {
  return `round-${linkId}`;
}

/** Takes the seller to a link. */
export function goToLink(linkId: string): void {
  goTo(linkPlace(linkId), 'start');
}

export function goTo(place: string, block: ScrollLogicalPosition): void {
  const part = document.getElementById(place);
  part?.scrollIntoView({ block });
  focusPart(part);
}

/** Where the seller goes on when a button that has changed the link is gone. */
export function changesPlace(linkId: string): string {
  return `changes-${linkId}`;
}

/** The id of the element in which the seller decides about a new image. */
export function newImagePlace(linkId: string, slotId: string): string {
  return `new-${linkId}-${slotId}`;
}
