/*
 * Finds the place to click for a label on the product page, scrolling the element into view first.
 * Doubt gives null, so the caller clicks nothing.
 */
import type { ClickPoint, ClickTarget } from './snapshot.ts';

/** The middle of the one element that is meant, in CSS pixels. Null when there are none or several, or when it is covered. */
export default function clickPoint({ labels, id }: ClickTarget): ClickPoint | null {
  // Drops private-use characters, which icon fonts draw as symbols, so that a label followed by an
  // icon still matches.
  const clean = (text: string | null) =>
    (text ?? '')
      .replace(/[\uE000-\uF8FF]/g, '')
      .replace(/\s+/g, ' ')
      .trim();

  function middleOf(element: Element | null | undefined): ClickPoint | null {
    if (!element) return null;
    element.scrollIntoView({ block: 'center', behavior: 'instant' });
    const { left, top, width, height } = element.getBoundingClientRect();
    // The caller compares successive answers, so a page that is still growing counts as not at
    // rest.
    const pageLength = document.documentElement.scrollHeight;
    const point = { x: left + width / 2, y: top + height / 2, pageLength };
    // A hit on a child counts too. Outside the viewport the hit is null, and so is the result.
    return element.contains(document.elementFromPoint(point.x, point.y)) ? point : null;
  }

  if (new URLSearchParams(location.search).get('goods_id') !== id) return null;
  if (labels.includes('__review_expand')) {
    const list = document.querySelector('ul.ChuDJ_WT');
    // Two pixels of overflow are tolerated: at a height of 60, a content of 62 still fits and 63
    // doesn't.
    if (!list || list.classList.contains('MQQRPV9_') || list.scrollHeight <= list.clientHeight + 2)
      return null;
    return middleOf(list.parentElement?.querySelector(':scope > .mQMJpeQt'));
  }
  const elements = document.querySelectorAll('button, a, [role="button"], [aria-expanded], li, span, div');
  const found = [...elements].filter(
    element =>
      element.getClientRects().length > 0 &&
      getComputedStyle(element).visibility !== 'hidden' &&
      labels.includes(clean(element.getAttribute('aria-label')) || clean(element.textContent)),
  );
  // A div around a matching span has the same text, so only the inner one is kept.
  const innermost = found.filter(
    element => !found.some(other => other !== element && element.contains(other)),
  );
  return innermost.length === 1 ? middleOf(innermost[0]) : null;
}
