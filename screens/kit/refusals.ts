import { message } from 'antd';
import type { Ask, Question } from './actions/ask.tsx';

/** A text that was refused and still stands in its field. The record has the value from before. */
export interface Refusal {
  field: HTMLElement;
  reason: string;
  /** Gives the field the record's value again. */
  forget(): void;
}

const refusals = new Map<HTMLElement, Refusal>();
const listeners = new Set<() => void>();

/** The parts of the screen in which the seller does one thing at a time: a dialog, and the page below it. */
const AREA = '[role=dialog], [data-action-page]';

const LEAVE_REFUSED: Omit<Question, 'content'> = {
  title: '有内容填写有误，没有保存',
  okText: '直接离开',
  cancelText: '返回修改',
  danger: true,
};

export function noteRefusal(refusal: Refusal): void {
  refusals.set(refusal.field, refusal);
  tell();
}

export function dropRefusal(field: HTMLElement): void {
  if (refusals.delete(field)) tell();
}

function tell(): void {
  for (const listener of listeners) listener();
}

/** For whoever shows the reason beside the field with the cursor. */
export function followRefusals(listener: () => void): () => void {
  const moves = ['focusin', 'focusout'];
  listeners.add(listener);
  for (const move of moves) document.addEventListener(move, listener);
  return () => {
    listeners.delete(listener);
    for (const move of moves) document.removeEventListener(move, listener);
  };
}

export function refusalAtCursor(): Refusal | undefined {
  return refusals.get(document.activeElement as HTMLElement);
}

function refusalsAround(element: Element | null): Refusal[] {
  const area = element?.closest(AREA);
  return [...refusals.values()].filter(({ field }) => field.closest(AREA) === area);
}

/**
 * Leads the seller back to a refused text in the page or the dialog of this button. Answers whether there is one: the
 * button must then do nothing, because it would use the old value.
 */
export function leadToRefusal(button: Element): boolean {
  const [refusal] = refusalsAround(button);
  if (!refusal) return false;
  refusal.field.focus();
  // A folded part of the page can't have the cursor.
  if (refusalAtCursor() !== refusal) void message.error(refusal.reason);
  return true;
}

export function forgetRefusals(around: Element | null): void {
  for (const { forget } of refusalsAround(around)) forget();
}

/** Drops all refused texts when the seller agrees. */
export async function askAboutRefusals(ask: Ask): Promise<boolean> {
  const open = [...refusals.values()];
  const reasons = open.map(({ reason }) => `${reason}。`);
  const agreed = await ask({
    ...LEAVE_REFUSED,
    content: [...reasons, '现在离开，会保留原来的内容。'].join('\n'),
  });
  if (agreed) for (const { forget } of open) forget();
  else open[0]?.field.focus();
  return agreed;
}

export function hasRefusals(): boolean {
  return refusals.size > 0;
}
