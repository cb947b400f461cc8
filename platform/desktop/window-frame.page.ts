import type { FrameSettings } from './page-messages.ts';

/** Keeps the main window what it is: one page, under its title. Runs beside the page's own scripts. */
export default function keepFrame(
  { address, title, titleStays }: FrameSettings,
  reportResized: () => void,
): void {
  if (window !== window.top) return;

  const place = (url: string) => {
    const { origin, pathname } = new URL(url);
    return origin + pathname;
  };
  navigation.addEventListener('navigate', event => {
    if (place(event.destination.url) !== place(address)) event.preventDefault();
  });

  // A file that is dropped beside its place on the page would otherwise be opened instead of the page.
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
