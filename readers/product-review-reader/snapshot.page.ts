/*
 * Reads what a product's review page shows and returns it as plain data, without changing the
 * page. Tags, selected elements and review cards are picked by selector, sifted by isVisible, and
 * then turned into text by clean, tagOf and cardOf. Constants and helpers stand inside the
 * function, which otherwise needs just the page's own globals.
 */
import type { ReviewCard, ReviewSnapshot } from './snapshot.ts';

/** The tags, the selection and the reviews that the page shows at this moment. */
export default function reviewSnapshot(): ReviewSnapshot {
  const TAG_LIST = 'ul.ChuDJ_WT';
  const LONGEST_TAG = 35;
  const MOST_CARDS = 100;
  // “好评(1.2万)” gives the label “好评” and the count “1.2万”, which stays text. A label with a digit
  // in it doesn't match.
  const WITH_COUNT = /^([^()（）\d]{1,12}?)\s*[(（]([\d.万千+]+)[)）]$/;
  const WITHOUT_COUNT = ['全部', '最新', '差评', '中差评'];
  const CUTS = ['hidden', 'auto', 'scroll', 'clip'];

  // Icons are letters of a font of their own.
  const clean = (text: string | null | undefined) =>
    (text ?? '')
      .replace(/[\uE000-\uF8FF]/g, '')
      .replace(/\s+/g, ' ')
      .trim();

  function isVisible(element: Element): boolean {
    if (element.getClientRects().length === 0 || getComputedStyle(element).visibility === 'hidden')
      return false;
    const { top, bottom } = element.getBoundingClientRect();
    // An element has a box even where a scrolling ancestor cuts it off. At 40 to 60 in an ancestor
    // that ends at 50, it counts as hidden; one pixel over the edge is allowed.
    for (let outer = element.parentElement; outer; outer = outer.parentElement) {
      if (!CUTS.includes(getComputedStyle(outer).overflowY)) continue;
      const box = outer.getBoundingClientRect();
      if (top < box.top - 1 || bottom > box.bottom + 1) return false;
    }
    return true;
  }
  const visible = (selector: string, within: ParentNode = document) =>
    [...within.querySelectorAll(selector)].filter(isVisible);

  function tagOf(element: Element): ReviewSnapshot['tags'] {
    const text = clean(element.textContent);
    if (text.length > LONGEST_TAG) return [];
    const [, label, count_text] = WITH_COUNT.exec(text) ?? [];
    if (label !== undefined && count_text !== undefined) return [{ label: label.trim(), count_text, text }];
    return WITHOUT_COUNT.includes(text) ? [{ label: text, count_text: null, text }] : [];
  }

  function cardOf(element: Element): ReviewCard {
    const content = element.querySelector('[data-review-content]') ?? element;
    return {
      text: clean(content.textContent),
      platform_review_id: element.getAttribute('data-review-id') ?? element.getAttribute('data-comment-id'),
      sku: clean(element.querySelector('[data-sku]')?.textContent) || null,
      time: element.querySelector('time')?.getAttribute('datetime') ?? null,
    };
  }

  const list = document.querySelector(TAG_LIST);
  // Without the list, a button and the span inside it can both give the same tag, so the result
  // may hold duplicates.
  const candidates = list
    ? visible(':scope > li.tmdcnU0p', list)
    : visible('button, a, [role="button"], span, div');
  const selected = [
    ...visible('[aria-selected="true"], [aria-pressed="true"]'),
    ...(list ? visible(':scope > li.dcvwfXli', list) : []),
  ];
  // The cards are cut to 100 after the filter, so texts of five characters or fewer take no place.
  return {
    product_id: new URLSearchParams(location.search).get('goods_id'),
    url: location.origin + location.pathname,
    expanded: list?.classList.contains('MQQRPV9_') ?? false,
    expander_collapsed: list !== null && list.scrollHeight > list.clientHeight + 2,
    tags: candidates.flatMap(tagOf),
    selected: selected.map(({ textContent }) => clean(textContent)),
    cards: visible('[data-review-id], [data-comment-id], [role="listitem"], article')
      .map(cardOf)
      .filter(({ text }) => text.length > 5 && text.length < 8000)
      .slice(0, MOST_CARDS),
  };
}
