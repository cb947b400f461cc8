import { type RefObject, useEffect, useRef } from 'react';

/** These stay as long as their link. */
const BLOCKS = '.reviewed-link > *';

/**
 * Keeps the part of a link that the seller points at, or types in, where it is on screen when something appears above it.
 * Otherwise a click could land on a button that costs money. The browser does this only once a page is scrolled.
 */
export function useSteadyContent(): RefObject<HTMLDivElement | null> {
  const content = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const part = content.current;
    const scroller = part && scrollerOf(part);
    if (!scroller) return;
    let block: Element | null = null;
    let top = 0;
    let height = part.offsetHeight;
    const note = () => {
      // What has appeared just now is taken into account below.
      if (part.offsetHeight !== height) return;
      block = part.querySelector(`${BLOCKS}:hover`) ?? part.querySelector(`${BLOCKS}:focus-within`);
      top = block?.getBoundingClientRect().top ?? 0;
    };
    const observer = new ResizeObserver(() => {
      if (block?.isConnected) scroller.scrollTop += block.getBoundingClientRect().top - top;
      height = part.offsetHeight;
      note();
    });
    observer.observe(part);
    part.addEventListener('pointerover', note);
    part.addEventListener('focusin', note);
    scroller.addEventListener('scroll', note);
    return () => {
      observer.disconnect();
      scroller.removeEventListener('scroll', note);
    };
  }, []);
  return content;
}

function scrollerOf(part: Element): Element | null {
  for (let outer = part.parentElement; outer; outer = outer.parentElement)
    if (/auto|scroll/.test(getComputedStyle(outer).overflowY)) return outer;
  return document.scrollingElement;
}
