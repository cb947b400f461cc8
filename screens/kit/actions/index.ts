/**
 * Buttons, dialogs, menus and forms whose work is tracked. Pages use these in place of antd's.
 *
 * The shell gives them three things:
 * - `setActionPage(page)` at every page change.
 * - `data-action-page` on the element that holds the routed page, with the page key as its value.
 * - Theme and locale for the stand-alone dialogs (`ActionModal.confirm` ...) and toasts, which render outside the app:
 *   `ConfigProvider.config({ holderRender: dialog => <ConfigProvider {...same as the app's}>{dialog}</ConfigProvider> })`,
 *   called again in an effect whenever the theme changes.
 */

export {
  type ActionRecord,
  activeAction,
  attachCommand,
  runTrackedAction,
  setActionPage,
  useActionStore,
} from './action-records.ts';
export { type Ask, ask, type Question } from './ask.tsx';
export { ActionButton, type ActionButtonProps, ClosedReasonContext } from './button.tsx';
export { childrenText } from './children-text.ts';
export { ActionDropdown } from './dropdown.tsx';
export { ActionFeedbackBanner } from './feedback-banner.tsx';
export { FilesButton } from './files-button.tsx';
export { changeAround, focusPart, useFocusAfter, useFocusInPlace, useFocusReturn } from './focus-return.ts';
export { ActionForm } from './form.tsx';
export { MenuButton } from './menu-button.tsx';
export { ActionModal } from './modal.tsx';
export { ariaHiddenIcon } from './roles.tsx';
export { RunButton } from './run-button.tsx';
