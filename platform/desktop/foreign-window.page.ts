/**
 * Gives the window of a foreign page its title, reports a key, and keeps the page from opening other programs. It runs in
 * the isolated world.
 */
export default function prepareWindow({ title }: { title: string }, reportKey: () => void): void {
  openNoPrograms();
  if (window !== window.top) return;

  // Some pages change their title again and again, and some never stop changing. So it is corrected now and then.
  let isWaiting = false;
  const setTitle = () => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => {
      isWaiting = false;
      if (document.title !== title) document.title = title;
    }, 100);
  };
  document.addEventListener('DOMContentLoaded', setTitle);
  new MutationObserver(setTitle).observe(document, { childList: true, subtree: true });

  window.addEventListener(
    'keydown',
    event => {
      if (!event.isTrusted || event.code !== 'KeyS' || !event.shiftKey || !(event.ctrlKey || event.metaKey))
        return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (!event.repeat) reportKey();
    },
    { capture: true },
  );

  /**
   * Pages for phones try to open the shop's app. The browser would ask the seller about it, and until they answer, no click
   * gets through to any page.
   */
  function openNoPrograms(): void {
    // An older browser doesn't have it.
    window.navigation?.addEventListener('navigate', event => {
      if (!/^(?:https?|about|blob|data|javascript):/.test(event.destination.url)) event.preventDefault();
    });
    // The event doesn't tell of the first page of a new frame.
    const policy = document.createElement('meta');
    policy.httpEquiv = 'Content-Security-Policy';
    policy.content = 'frame-src http: https: blob: data:';
    new MutationObserver((_, observer) => {
      if (!document.head) return;
      observer.disconnect();
      document.head.prepend(policy);
    }).observe(document, { childList: true, subtree: true });
  }
}
