/** The id of the element with a link, to which the notices lead. */
export function linkPlace(linkId: string): string {
  return `round-${linkId}`;
}

/** Where the seller goes on when a button that has changed the link is gone. */
export function changesPlace(linkId: string): string {
  return `changes-${linkId}`;
}
