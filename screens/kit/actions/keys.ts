/** Marks the element that names the page on show. */
const PAGE = 'data-action-page';
/** Marks a section whose buttons may be labelled like those of another one. */
const SECTION = 'data-action-section';
const ROW = 'data-row-key';

/** Tells buttons with the same label apart by where they stand. */
export function actionButtonKey(element: Element, label: string): string {
  const page = document.querySelector(`[${PAGE}]`)?.getAttribute(PAGE) || 'page';
  const section = element.closest(`[${SECTION}]`)?.getAttribute(SECTION) ?? '';
  const row = element.closest(`[${ROW}]`)?.getAttribute(ROW) ?? '';
  return [page, section, row, label].join('|');
}
