import { type RefObject, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';

/**
 * A control that is disabled while its work runs loses the keyboard focus. It gets it back at the end, unless the user
 * has put it elsewhere. The caller sets the returned reference to a function that finds this control again.
 */
export function useFocusReturn(busy: boolean) {
  const focused = useRef<() => HTMLElement | null>(null);
  useEffect(() => {
    if (busy) return;
    if (document.activeElement === document.body) focused.current?.()?.focus({ preventScroll: true });
    focused.current = null;
  }, [busy]);
  return focused;
}

/**
 * For a dialog that is removed as soon as it closes. Gives the focus back to the control that had it before, or to the
 * part of the page around it when it can't be used any more.
 */
export function useFocusAfter(): void {
  const [before] = useState(() => document.activeElement);
  const [around] = useState(() => before?.closest('section'));
  useEffect(
    () => () => {
      if (before instanceof HTMLElement) before.focus();
      if (document.activeElement === document.body) focusPart(around);
    },
    [before, around],
  );
}

/** For a click that can remove its own button. The seller then goes on in the part of the page around it. */
export function changeAround(button: Element, change: () => void): void {
  const around = button.closest('section');
  flushSync(change);
  if (!button.isConnected) focusPart(around);
}

/** Where the seller has clicked or typed last, when it is one of the places below. */
let placeInUse: string | undefined;

/**
 * For a part of the page that takes the place of another one, such as a bar whose buttons follow the work. When the button that
 * had the focus has gone with the old part, the seller goes on in the new one.
 */
export function useFocusInPlace(place: string): RefObject<HTMLDivElement | null> {
  const part = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (placeInUse === place && document.activeElement === document.body) focusPart(part.current);
    const follow = ({ target }: Event) => {
      if (part.current?.contains(target as Node)) placeInUse = place;
      else if (placeInUse === place) placeInUse = undefined;
    };
    const uses = ['focusin', 'pointerdown'];
    for (const use of uses) document.addEventListener(use, follow);
    return () => {
      for (const use of uses) document.removeEventListener(use, follow);
    };
  }, [place]);
  return part;
}

/** The seller goes on in this part of the page. */
export function focusPart(part: HTMLElement | null | undefined): void {
  if (!part) return;
  part.tabIndex = -1;
  part.focus({ preventScroll: true });
  // Otherwise it would take the focus with each later click between its controls.
  part.addEventListener('blur', () => part.removeAttribute('tabindex'), { once: true });
}
