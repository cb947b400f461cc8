/*
 * Takes a snapshot of the product page and its picker, and measures where a requested target could
 * be clicked. The visible picker is found first; its groups and the entry buttons come from that
 * same look, and a target is resolved against them. It clicks nothing: its one effect on the page
 * is scrolling, which has to come before measuring, because every coordinate is relative to the
 * window. All of it runs synchronously, so no script of the page runs between finding the target
 * and measuring it.
 */
import type { Measured, PickerRequest, PickerTarget, PickerView, SpecGroup } from './picker-view.ts';

/** Looks at the page and, with a request, for the point at which its target can be clicked. */
export default function lookAtPicker(request: PickerRequest | null): PickerView {
  const PICKER = '.HidQ9ROd';
  const ENTRY = '.Rrut_NDL .AANc1tSj [role="button"]';
  const ENTRY_CAPTION = '发起拼单';
  const GROUP = '.bIhLWVqm';
  const OPTION = '.s1O5M5fO [role="button"][aria-label]';
  // The middle is tried first, then the quarters. Across an area from 100 to 300 that gives x =
  // 200, 150 and 250.
  const PARTS = [0.5, 0.25, 0.75];
  const SCROLLS = ['auto', 'scroll'];
  // Boxes with hidden or clip cut off what they hold just as scrolling ones do, but scrollTo
  // leaves them alone.
  const CUTS = [...SCROLLS, 'hidden', 'clip'];

  const clean = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();
  const isVisible = (element: Element) =>
    element.getClientRects().length > 0 && getComputedStyle(element).visibility !== 'hidden';
  const all = (selector: string, within: ParentNode = document) => [...within.querySelectorAll(selector)];
  // Several visible matches give undefined just as none does, so a doubtful match is never picked.
  // Hidden copies don't count.
  function only(elements: Element[]): Element | undefined {
    const visible = elements.filter(isVisible);
    return visible.length === 1 ? visible[0] : undefined;
  }

  function pictureOf(image: Element | undefined): string {
    // The || also passes over an attribute that is there but empty. An address that can't be
    // resolved becomes an empty string, which pictures() drops.
    const address = image?.getAttribute('data-src') || image?.getAttribute('src') || '';
    return address && URL.canParse(address, document.baseURI) ? new URL(address, document.baseURI).href : '';
  }
  const pictures = (within: string, label: string) =>
    all(`${within} img[aria-label="${label}"]`).map(pictureOf).filter(Boolean);

  const picker = only(all(PICKER));
  // Groups without a name element are left out here, before anything counts them, so the index in
  // a target means the same group as the index in the returned list.
  const groups = picker ? all(GROUP, picker).filter(group => group.querySelector('.sku-specs-key')) : [];
  const entries = all(ENTRY).filter(
    entry =>
      isVisible(entry) &&
      all('.HyShlaxD', entry).some(({ textContent }) => clean(textContent) === ENTRY_CAPTION),
  );
  const textOf = (option: Element) => clean(option.getAttribute('aria-label'));

  function groupOf(group: Element): SpecGroup {
    return {
      name: clean(group.querySelector('.sku-specs-key')?.textContent),
      options: all(OPTION, group).map(option => ({
        value: textOf(option),
        selected: option.classList.contains('hr353bdX') || option.getAttribute('aria-pressed') === 'true',
        disabled: option.getAttribute('aria-disabled') === 'true' || option.hasAttribute('disabled'),
      })),
    };
  }

  function find(target: PickerTarget): Element | undefined {
    // With several entry buttons this is simply the first. The view tells their number, so that a
    // caller can see whether the choice was clear.
    if ('entry' in target) return entries[0];
    const group = groups[target.group];
    // Compares the cleaned label, the same text that groupOf reports as the value. Of two options
    // with equal labels the first is taken, and a disabled one is found too.
    return group && all(OPTION, group).find(option => textOf(option) === target.value);
  }

  function outer(element: Element): Element[] {
    const found: Element[] = [];
    // Goes from the innermost box outwards and stops before the body, so the scrolling of the page
    // itself has to be handled apart from these boxes.
    for (let next = element.parentElement; next && next !== document.body; next = next.parentElement)
      found.push(next);
    return found;
  }

  function scrollTo(element: Element): void {
    // This also moves the page itself, which the loop below doesn't reach.
    element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
    for (const box of outer(element)) {
      if (!SCROLLS.includes(getComputedStyle(box).overflowY) || box.scrollHeight <= box.clientHeight)
        continue;
      // Measured anew for each box, because scrolling an inner box has already moved the element.
      const { top, height } = element.getBoundingClientRect();
      const middle = box.getBoundingClientRect().top + box.clientTop + box.clientHeight / 2;
      // With scrollTop 100, the element's top at 500, its height 40 and the box's middle at 300,
      // the new scrollTop is 100 + 500 + 20 - 300 = 320. The browser limits it at both ends.
      box.scrollTo({ top: box.scrollTop + top + height / 2 - middle, behavior: 'instant' });
    }
  }

  function visiblePart(element: Element): Measured['visibleArea'] {
    const { left, top, right, bottom } = element.getBoundingClientRect();
    const area = {
      left: Math.max(left, 0),
      top: Math.max(top, 0),
      right: Math.min(right, innerWidth),
      bottom: Math.min(bottom, innerHeight),
    };
    // Each box can only shrink the area. For an element scrolled wholly out of a box, right ends
    // up at or before left, or bottom at or above top, and measure then gives no point.
    for (const box of outer(element)) {
      const { overflowX, overflowY } = getComputedStyle(box);
      const { left, top } = box.getBoundingClientRect();
      const inner = { left: left + box.clientLeft, top: top + box.clientTop };
      if (CUTS.includes(overflowX)) {
        area.left = Math.max(area.left, inner.left);
        area.right = Math.min(area.right, inner.left + box.clientWidth);
      }
      if (CUTS.includes(overflowY)) {
        area.top = Math.max(area.top, inner.top);
        area.bottom = Math.min(area.bottom, inner.top + box.clientHeight);
      }
    }
    return area;
  }

  function measure(element: Element): Measured {
    const { left, top, right, bottom } = visiblePart(element);
    const { x, y, width, height } = element.getBoundingClientRect();
    const size = { width: Math.round(width), height: Math.round(height) };
    let point: Measured['point'] = null;
    let hit: Element | null = null;
    if (isVisible(element) && right - left > 2 && bottom - top > 2) {
      const probes = PARTS.flatMap(down =>
        PARTS.map(across => ({
          x: Math.round(left + (right - left) * across),
          y: Math.round(top + (bottom - top) * down),
        })),
      );
      for (const probe of probes) {
        hit = document.elementFromPoint(probe.x, probe.y);
        // A hit on a child of the element counts as well. When all nine probes fail, hit keeps
        // what the last one met, which names the element that covers the target.
        if (!element.contains(hit)) continue;
        point = probe;
        break;
      }
    }
    return {
      point,
      signature: [point?.x, point?.y, size.width, size.height].join(),
      scrolled: outer(element).reduce((sum, box) => sum + box.scrollTop + box.scrollLeft, scrollX + scrollY),
      rect: { x: Math.round(x), y: Math.round(y), ...size },
      visibleArea: {
        left: Math.round(left),
        top: Math.round(top),
        right: Math.round(right),
        bottom: Math.round(bottom),
      },
      hit: hit && `${hit.tagName}.${String(hit.getAttribute('class') ?? '').slice(0, 100)}`,
    };
  }

  const element = request && find(request.target);
  if (element && request.scroll) scrollTo(element);
  const title = only(all('.tLYIg_Ju.enable-select'));
  return {
    url: location.href,
    goodsId: new URLSearchParams(location.search).get('goods_id'),
    title: title ? clean(title.textContent) : null,
    main: pictures('.PPuOGFfM', '商品大图'),
    detail: pictures('.Blmqu2TV', '查看图片'),
    attributes: all('.iUUH2sOQ').map(row => ({
      key: clean(row.querySelector('.rMnkPxwx')?.textContent),
      value: clean(row.querySelector('.KjtdjVU2')?.textContent),
    })),
    entries: entries.length,
    hiddenPickers: all(`.m4HArFRm.sku-plus1 ${PICKER}`).length,
    picker: picker
      ? {
          groups: groups.map(groupOf),
          selection: clean(picker.querySelector('.Mbx2m60G')?.textContent),
          price: clean(picker.querySelector('.ujEqGzEB')?.textContent),
          loading: all('[aria-busy="true"]', picker).some(isVisible),
          picture: pictureOf(only(all('img', picker))),
        }
      : null,
    target: element ? measure(element) : null,
  };
}
