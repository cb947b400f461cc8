/** The id of the element with a link, to which the notices lead. */
export function linkPlace(linkId: string): string {
  return `round-${linkId}`;
}
