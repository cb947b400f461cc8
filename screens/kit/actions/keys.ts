/** An element with this attribute has the key of the open page in it. */
const PAGE = 'data-action-page';
/** This attribute gives a section a name, when another section has buttons with the same labels. */
const SECTION = 'data-action-section';
const ROW = 'data-row-key';

/** A key for a button. Buttons with the same label have different keys in different places. */
export function actionButtonKey(element: Element, label: string): string {
  const page = document.querySelector(`[${PAGE}]`)?.getAttribute(PAGE) || 'page';
  const section = element.closest(`[${SECTION}]`)?.getAttribute(SECTION) ?? '';
  const row = element.closest(`[${ROW}]`)?.getAttribute(ROW) ?? '';
  return [page, section, row, label].join('|');
}
