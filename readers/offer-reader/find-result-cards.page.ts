interface Surroundings {
  /** The host of the pages of offers. */
  offerPages: string;
}

interface ResultCard {
  /** All that the page shows of the offer. */
  card: Element;
  /** The first one to the offer's page. */
  link: Element;
}

/** The cards of a page of results, by the ids of their offers. */
export default function resultCards({ offerPages }: Surroundings): Map<string, ResultCard> {
  const CARDS = '.offer-list-row,.offer-card,.search-offer-wrapper,.offer-wrapper,.card-container';

  /** Many links still begin with http. */
  function offerId(link: string): string | undefined {
    const url = URL.parse(link);
    if (!url || !['http:', 'https:'].includes(url.protocol) || url.host !== offerPages) return undefined;
    if (url.username || url.password) return undefined;
    return /^\/offer\/(\d+)\.html$/.exec(url.pathname)?.[1];
  }

  const cards = new Map<string, ResultCard>();
  for (const link of document.querySelectorAll<HTMLAnchorElement>('a[href*="/offer/"]')) {
    const id = offerId(link.href);
    if (id !== undefined && !cards.has(id)) cards.set(id, { card: link.closest(CARDS) ?? link, link });
  }
  return cards;
}
