const USABLE = ':is(button, input):not(:disabled)';

/**
 * While an action runs, the controls are disabled and lose the focus. Finds the control that gets it afterwards: the same
 * one, or else another one of the same image, or else one of the next image.
 */
export function focusAfterAction(control: Element | null): () => HTMLElement | null {
  const image = control?.closest('li');
  const places = image
    ? [image, image.nextElementSibling, image.previousElementSibling]
    : [control?.parentElement, control?.closest('section')];
  return () => {
    const place = places.find(element => element?.isConnected);
    const usable = [...(place?.querySelectorAll<HTMLElement>(USABLE) ?? [])];
    // Found by its label, because a button with a reason for being disabled is a new element.
    const again = usable.find(({ textContent }) => textContent === control?.textContent);
    return again ?? usable.find(({ tagName }) => tagName === 'BUTTON') ?? null;
  };
}
