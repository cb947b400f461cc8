/** Gives the window of a foreign page its title, and reports a key. It runs in the isolated world. */
export default function labelWindow({ title }: { title: string }, reportKey: () => void): void {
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
}
