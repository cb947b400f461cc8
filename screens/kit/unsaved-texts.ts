import { message } from 'antd';
import { useSyncExternalStore } from 'react';
import type { Ask, Question } from './actions/ask.tsx';

/** A text that the record hasn't taken over. It is still being typed, or it was refused and waits to be corrected. */
export interface OpenText {
  field: HTMLElement;
  /** Why it was refused. Empty while it is being typed. */
  refusal: string;
  /** Sends it. When it is refused, it stays open. */
  settle(): void;
  /** Gives the field the record's value again. */
  forget(): void;
  /** Hides the toast with the reason, because it stands beside the field now. */
  hideToast(): void;
}

const texts = new Map<HTMLElement, OpenText>();
const listeners = new Set<() => void>();

/** What stands behind a dialog has nothing to do with it. A question isn't such a dialog: it is about the page. */
export const DIALOG = '.ant-modal:not(.ant-modal-confirm)';

const LEAVE_REFUSED: Omit<Question, 'content'> = {
  title: '有内容填写有误，没有保存',
  okText: '直接离开',
  cancelText: '返回修改',
  danger: true,
};

export function noteOpenText(text: OpenText): void {
  texts.set(text.field, text);
  tell();
}

export function dropOpenText(field: HTMLElement): void {
  if (texts.delete(field)) tell();
}

function tell(): void {
  for (const listener of listeners) listener();
}

/** For whoever shows the reason beside the field with the cursor. */
export function followOpenTexts(listener: () => void): () => void {
  const moves = ['focusin', 'focusout'];
  listeners.add(listener);
  for (const move of moves) document.addEventListener(move, listener);
  return () => {
    listeners.delete(listener);
    for (const move of moves) document.removeEventListener(move, listener);
  };
}

export function refusedTextAtCursor(): OpenText | undefined {
  const text = texts.get(document.activeElement as HTMLElement);
  return text?.refusal ? text : undefined;
}

/** A text that was refused and still stands in its field, while the record has the old value. */
export function useRefusedText(): OpenText | undefined {
  return useSyncExternalStore(followOpenTexts, () => [...texts.values()].find(({ refusal }) => refusal));
}

/** Whether the seller is typing something that a click would take over, so that nobody knows yet what is missing. */
export function useIsTyping(): boolean {
  return useSyncExternalStore(followOpenTexts, isTyping);
}

export function isTyping(): boolean {
  return [...texts.values()].some(({ refusal }) => refusal === '');
}

/**
 * Sends the text that is still being typed. To be called before anything else is done with the record. It also ends an
 * unfinished word. Answers whether everything is taken over: a refused text still stands in its field.
 */
export function settleTyping(): boolean {
  // A refused text is sent again: what was missing for it may be there now.
  for (const { settle } of [...texts.values()]) settle();
  return texts.size === 0;
}

/**
 * The same for an action of the seller that relies on what they have typed. When it answers false, the action must not run:
 * the record still has the old value, and the seller was led to the refused text.
 */
export function isTypingTaken(): boolean {
  if (settleTyping()) return true;
  const dialog = document.activeElement?.closest(DIALOG) ?? null;
  const refused = [...texts.values()].find(({ field }) => field.closest(DIALOG) === dialog);
  if (refused) showField(refused);
  return !refused;
}

function showField({ field, refusal }: OpenText): void {
  for (let part: Element | null = field; part; part = part.parentElement)
    if (part instanceof HTMLDetailsElement) part.open = true;
  field.focus();
  // A drawer can lie above the page.
  if (document.activeElement !== field) void message.error(refusal);
}

/** Drops the open texts in this part of the screen. To be called when the seller cancels the whole form. */
export function forgetTyping(form: Element | null | undefined): void {
  for (const { field, forget } of [...texts.values()]) if (form?.contains(field)) forget();
}

/** Asks the seller before refused texts are lost with their page. Answers whether they leave. */
export async function mayLeaveTyping(ask: Ask): Promise<boolean> {
  if (settleTyping()) return true;
  const open = [...texts.values()];
  // The question gives the focus back to the field.
  if (open[0]) showField(open[0]);
  const reasons = open.map(({ refusal }) => `${refusal}。`);
  const agreed = await ask({
    ...LEAVE_REFUSED,
    content: [...reasons, '现在离开，会保留原来的内容。'].join('\n'),
  });
  if (agreed) for (const { forget } of open) forget();
  return agreed;
}
