const USABLE = ':is(button, input):not(:disabled)';

/**
 * The controls of the card can't be used while an action runs, and lose the focus with it. Finds the one that gets it
 * back: the same again, else another one of the image, else one of the image that took its place.
 */
export function focusAfterAction(control: Element | null): () => HTMLElement | null {
  const image = control?.closest('li');
  const places = image
    ? [image, image.nextElementSibling, image.previousElementSibling]
    : [control?.closest('.image-materials')];
  return () => {
    const place = places.find(element => element?.isConnected);
    const usable = [...(place?.querySelectorAll<HTMLElement>(USABLE) ?? [])];
    // By its label: a button that tells why it is disabled was made anew.
    const again = usable.find(({ textContent }) => textContent === control?.textContent);
    return again ?? usable.find(({ tagName }) => tagName === 'BUTTON') ?? null;
  };
}
