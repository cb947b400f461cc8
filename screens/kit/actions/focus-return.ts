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
 * For a dialog that is about to open. The returned function gives the focus back to the control that has it now, or to the
 * part of the page around it when it can't be used any more.
 */
export function rememberFocus(): () => void {
  const before = document.activeElement;
  const around = before?.closest('section');
  return () => {
    // A button that waits for the answer can't have the focus. It takes it back itself, once the dialog no longer has it.
    if (before === document.body && document.activeElement instanceof HTMLElement)
      document.activeElement.blur();
    if (before instanceof HTMLElement) before.focus();
    if (document.activeElement !== before) focusPart(around);
  };
}

/** The same for a dialog that is removed as soon as it closes. */
export function useFocusAfter(): void {
  const [giveBack] = useState(rememberFocus);
  useEffect(() => giveBack, [giveBack]);
}

/** For a click that can remove its own button. The seller then goes on in the part of the page around it. */
export function changeAround(button: Element, change: () => void): void {
  const around = button.closest('section');
  flushSync(change);
  if (!button.isConnected) focusPart(around);
}

/** What the seller has clicked or typed in last, when it belongs to one of the places below. */
let inUse: { place: string; control: Element } | undefined;
const CONTROLS = 'button, input, textarea, a, [tabindex]';

/**
 * For a part of the page whose buttons follow the work, such as a bar, and for another part that takes its place. When the
 * button that had the focus has gone, the seller goes on here. So they do after a button elsewhere that has the name of the
 * place as `data-next-place`.
 */
export function useFocusInPlace(place: string): RefObject<HTMLDivElement | null> {
  const part = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const isGone = inUse?.place === place && !inUse.control.isConnected;
    if (!isGone || document.activeElement !== document.body) return;
    // Without buttons, there would be next to nothing to see of it.
    focusPart(part.current?.childElementCount ? part.current : part.current?.closest('section'));
  });
  useEffect(() => {
    const follow = ({ target }: Event) => {
      if (!(target instanceof Element)) return;
      const isHere = part.current?.contains(target) || target.closest(`[data-next-place="${place}"]`);
      if (isHere) inUse = { place, control: target.closest(CONTROLS) ?? target };
      else if (inUse?.place === place) inUse = undefined;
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
