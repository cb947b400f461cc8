import type resultCards from '../../readers/offer-reader/find-result-cards.page.ts';
import type filterPanel from './filter-panel.page.ts';
import type { Filters, OverlayInPage, ToolbarAction } from './in-page.ts';
import type offerLabels from './offer-ticks-and-labels.page.ts';
import type toolbar from './toolbar.page.ts';

interface Surroundings {
  styles: string;
  filters: Filters;
  /** Hosts of the market's pages. */
  offerPages: string;
  searchPages: string;
  /** So many offers can be collected at once. */
  mostTicked: number;
}

interface Parts {
  toolbar: typeof toolbar;
  filterPanel: typeof filterPanel;
  offerLabels: typeof offerLabels;
  resultCards: typeof resultCards;
}

/**
 * Adds the toolbar, the filters and the labels to a page. What the seller has ticked and typed is kept here, out of the
 * page's reach: it could change what the elements say.
 */
export default function openOverlay(surroundings: Surroundings, parts: Parts): void {
  const { styles, offerPages, searchPages, mostTicked } = surroundings;
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles);

  const hosts: HTMLElement[] = [];
  /** Adds an element in a shadow of its own. The page's styles don't reach it, nor its own the page. */
  function addPart(name: string, marker: string): HTMLElement {
    const host = document.createElement('div');
    host.setAttribute(marker, '');
    // So the page's styles have no box to act on.
    host.style.setProperty('display', 'contents', 'important');
    const root = host.attachShadow({ mode: 'open' });
    root.adoptedStyleSheets = [sheet];
    // A page can click, too.
    for (const type of ['click', 'input', 'change']) root.addEventListener(type, refuseImitation, true);
    // Pages have shortcuts of their own.
    for (const type of ['keydown', 'keypress', 'keyup'])
      host.addEventListener(type, event => event.stopPropagation());
    const part = document.createElement('div');
    part.className = `part ${name}`;
    root.append(part);
    hosts.push(host);
    return part;
  }

  function refuseImitation(event: Event): void {
    if (event.isTrusted) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  let action: ToolbarAction | null = null;
  const bar = parts.toolbar(addPart('toolbar', 'data-sourcing-toolbar'), pressed => {
    action = pressed;
  });
  const panel = parts.filterPanel(addPart('filters', 'data-sourcing-search'), surroundings.filters, {
    onChange: () => showFilters(),
    onSelectAll: () => labels.tickAll(mostTicked),
  });
  const labels = parts.offerLabels(addPart('labels', 'data-sourcing-cards'), {
    cards: () => parts.resultCards({ offerPages }),
    isOurs: element => hosts.includes(element as HTMLElement),
    onTick: count => {
      bar.count(count);
      panel.showLimit(count < mostTicked ? null : { most: mostTicked, excess: count - mostTicked });
    },
  });
  const showFilters = () => labels.filter(panel.filters());
  showFilters();

  const isSearch = () => location.hostname === searchPages;
  const isOffer = () => location.hostname === offerPages && /^\/offer\/\d+\.html$/.test(location.pathname);

  const overlay: OverlayInPage = {
    look(news) {
      // A page may replace all that it shows, and go to another address without being loaded.
      const shown = isSearch() ? hosts : hosts.slice(0, 1);
      for (const host of hosts) {
        if (!shown.includes(host)) host.remove();
        else if (!host.isConnected) document.documentElement?.append(host);
      }
      const links = isSearch() ? labels.ticked() : [];
      // The next news will know of it. They can't come here while the page of the first offer is on its way.
      const isCollecting = news.isCollecting || action === 'collect';
      const isBeginning = action === 'batch' && links.length > 0;
      const notice = isBeginning ? { text: '正在打开第一款商品…', isUrgent: false } : news.notice;
      bar.show({ isCollecting, notice, isSearch: isSearch(), isOffer: isOffer() });
      labels.place();
      const request = {
        address: location.href,
        action,
        links,
        filters: isSearch() ? panel.filters() : null,
      };
      action = null;
      return request;
    },
    label: labels.show,
  };
  Object.assign(window, { sourcingOverlay: overlay });
}
