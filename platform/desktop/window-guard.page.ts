import type { GuardSettings } from './page-messages.ts';

/** Keeps the window at its page and its title. It runs in the isolated world. */
export default function guardWindow(
  { address, title, titleStays }: GuardSettings,
  reportResized: () => void,
): void {
  if (window !== window.top) return;

  const withoutQuery = (url: string) => {
    const { origin, pathname } = new URL(url);
    return origin + pathname;
  };
  navigation.addEventListener('navigate', event => {
    if (withoutQuery(event.destination.url) !== withoutQuery(address)) event.preventDefault();
  });

  // When the seller drops a file in the wrong place, the browser would open it instead of the page.
  for (const type of ['dragover', 'drop'] as const) {
    window.addEventListener(type, event => {
      if (event.defaultPrevented || event.target instanceof HTMLInputElement) return;
      if (!event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'none';
    });
  }

  const setTitle = () => {
    if (titleStays ? document.title !== title : !document.title) document.title = title;
  };
  document.addEventListener('DOMContentLoaded', setTitle);
  if (titleStays) {
    new MutationObserver(setTitle).observe(document, { childList: true, subtree: true, characterData: true });
  }

  window.addEventListener('resize', () => reportResized());
}
