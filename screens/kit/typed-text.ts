import { message } from 'antd';
import {
  type ClipboardEvent,
  type FocusEvent,
  type KeyboardEvent,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import type { Ask } from './actions/ask.tsx';
import { askAboutRefusals, dropRefusal, forgetRefusals, hasRefusals, noteRefusal } from './refusals.ts';
import { failureText } from './ui-report.ts';

interface Options {
  /** What the record holds. */
  value: string;
  /** Takes over the typed text. When it throws, the text stays in the field, marked, with the message beside it. */
  send(text: string): void;
  /**
   * Also sends the text after this pause without a key. Without it, the text is sent only with Enter and when the field
   * loses the focus.
   */
  pauseMs?: number;
  /** The message when several cells of a spreadsheet are pasted. In one field, their texts would run together. */
  insteadOfCells?: string;
  /** The field contains a sentence. So a pasted text with several lines isn't treated as several cells. */
  sentence?: boolean;
}

interface Typing {
  /** The typed text that the record hasn't taken over yet. */
  text: string | null;
  /** Why the text was refused. Empty while nobody has refused it. */
  refusal: string;
  field: HTMLElement | null;
  /** The field in which an input method is putting a word together. */
  composing: HTMLElement | null;
  timer?: ReturnType<typeof setTimeout>;
}

/**
 * The field in which the seller types. There is only one, because a field sends its text when it loses the focus. What is
 * refused then stays in its field.
 */
let openField = { settle() {}, forget() {} };

/**
 * Sends the text that is still being typed. To be called before anything else is done with the record. It also ends an
 * unfinished word. Answers whether everything is taken over: a refused text still stands in its field.
 */
export function settleTyping(): boolean {
  openField.settle();
  return !hasRefusals();
}

/** Asks the seller before refused texts are lost with their page. Answers whether they leave. */
export async function mayLeaveTyping(ask: Ask): Promise<boolean> {
  return settleTyping() || askAboutRefusals(ask);
}

/**
 * Drops the text that is still being typed, and those that were refused around this element. To be called when the seller
 * cancels the whole form.
 */
export function forgetTyping(around: Element | null = document.activeElement): void {
  openField.forget();
  forgetRefusals(around);
}

const CUT_OFF = '刚才输入的内容没有保存，请核对';

/** Whether a field can't be typed in any more. */
function isClosed(field: Element): boolean {
  return field.matches(':disabled, [inert] *');
}

/**
 * Ends the typing in a field that has lost the focus. While the mouse is pressed, this waits for the click: the sent
 * text may move the page, and the click would miss its button. When the text is refused, the click does nothing.
 */
function settleWithClick(settle: () => boolean): void {
  if (!document.querySelector(':active')) {
    settle();
    return;
  }
  const click = (event: Event) => {
    if (settle()) return;
    event.preventDefault();
    event.stopPropagation();
  };
  // After a press on a disabled field, or after a drag, there is no click. One of these events comes instead.
  const ends = ['pointerup', 'pointercancel'];
  const release = () => {
    for (const end of ends) window.removeEventListener(end, release, true);
    // Not every press becomes a click.
    setTimeout(() => {
      window.removeEventListener('click', click, true);
      settle();
    });
  };
  window.addEventListener('click', click, { capture: true, once: true });
  for (const end of ends) window.addEventListener(end, release, true);
}

const NOTHING_TYPED = { text: null, refusal: '' };

/** The properties of a text field whose text stays in the field while it is being typed, and after it was refused. */
export function useTypedText(options: Options) {
  const { value, send, pauseMs, insteadOfCells = '请逐个粘贴', sentence = false } = options;
  const [shown, show] = useState<Pick<Typing, 'text' | 'refusal'>>(NOTHING_TYPED);
  const typing = useRef<Typing>({ ...NOTHING_TYPED, field: null, composing: null }).current;
  const latest = useRef({ value, send });
  useLayoutEffect(() => {
    latest.current = { value, send };
  });

  /** Ends the typing. Returns the text if it differs from the record's. */
  const takeText = useCallback(() => {
    const { text, timer, field } = typing;
    clearTimeout(timer);
    Object.assign(typing, NOTHING_TYPED);
    show(NOTHING_TYPED);
    if (field) dropRefusal(field);
    return text === latest.current.value ? null : text;
  }, [typing]);

  /** Returns false when the text was refused, and the seller didn't know that. */
  const settle = useCallback(() => {
    const { field, refusal: known } = typing;
    const text = typing.composing ? null : takeText();
    if (text === null) return true;
    try {
      latest.current.send(text);
      return true;
    } catch (failure) {
      const refusal = failureText(failure);
      const isLeft = field !== document.activeElement;
      if (isLeft && refusal !== known) void message.error(refusal);
      // Who empties a field and leaves it has nothing to correct: it shows the record's value again.
      if (field && !(isLeft && text.trim() === '')) {
        Object.assign(typing, { text, refusal });
        show({ text, refusal });
        noteRefusal({ field, reason: refusal, forget: takeText });
      }
      return refusal === known;
    }
  }, [typing, takeText]);

  /** The field was disabled or removed while the seller typed. Nobody knows whether its text was finished. */
  const cutOff = useCallback(() => {
    if (takeText() !== null) void message.warning(CUT_OFF);
  }, [takeText]);
  useLayoutEffect(() => cutOff, [cutOff]);

  // Nobody could correct a refused text in a closed field.
  useLayoutEffect(() => {
    if (typing.refusal && typing.field && isClosed(typing.field)) cutOff();
  });
  // A newer value takes the place of a refused text, but not under the cursor.
  useLayoutEffect(() => {
    if (typing.refusal && typing.field !== document.activeElement) takeText();
  }, [value]);

  const type = (text: string) => {
    if (typing.field) dropRefusal(typing.field);
    openField = {
      settle() {
        // Leaving the field ends the word, and then sends the text.
        typing.composing?.blur();
        settle();
      },
      forget: takeText,
    };
    const typed = { text, refusal: '' };
    Object.assign(typing, typed, { field: document.activeElement });
    show(typed);
    clearTimeout(typing.timer);
    if (pauseMs !== undefined) typing.timer = setTimeout(settle, pauseMs);
  };

  return {
    value: shown.text ?? value,
    ...(shown.refusal !== '' && { status: 'error' as const, title: shown.refusal, 'aria-invalid': true }),
    onChange: (event: { target: { value: string } }) => type(event.target.value),
    onPaste: (event: ClipboardEvent) => {
      const cells = sentence ? /\t/ : /[\t\n]/;
      if (!cells.test(event.clipboardData.getData('text').trim())) return;
      event.preventDefault();
      void message.error(`复制的内容有多个单元格，${insteadOfCells}`);
    },
    onBlur: (event?: FocusEvent) => {
      // Another window has the focus now, and the cursor is still in the field.
      if (event && document.activeElement === event.target) return;
      if (event && isClosed(event.target)) cutOff();
      else if (event) settleWithClick(settle);
      else settle();
    },
    onKeyDown: (event: KeyboardEvent) => {
      if (event.nativeEvent.isComposing) return;
      // A refused text must not submit its form.
      if (event.key === 'Enter') {
        settle();
        if (typing.refusal) event.preventDefault();
      }
      if (event.key === 'Escape' && typing.refusal) {
        takeText();
        // The next Escape closes the dialog.
        event.stopPropagation();
      }
    },
    onCompositionStart: (event: { currentTarget: HTMLElement }) => {
      typing.composing = event.currentTarget;
    },
    onCompositionEnd: (event: { currentTarget: { value: string } }) => {
      typing.composing = null;
      type(event.currentTarget.value);
    },
  };
}
