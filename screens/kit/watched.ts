/** Whether the seller looks at the window: it has the focus and is not hidden. */
export function isWatched(): boolean {
  return !document.hidden && document.hasFocus();
}
