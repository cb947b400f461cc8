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
import { failureText } from './ui-report.ts';

interface Options {
  /** What the record holds. */
  value: string;
  /** Takes over the typed text. When it throws, the message is shown, and the field gets the record's value again. */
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
  /** The typed text that hasn't been sent yet. */
  text: string | null;
  /** The field in which an input method is putting a word together. */
  composing: HTMLElement | null;
  timer?: ReturnType<typeof setTimeout>;
}

/**
 * The field with a text that hasn't been sent yet. There is only one, because a field sends its text when it loses the
 * focus.
 */
let openField = { settle() {}, forget() {} };

/**
 * Sends the text that is still being typed. To be called before anything else is done with the record. It also ends an
 * unfinished word.
 */
export function settleTyping(): void {
  openField.settle();
}

/** Drops the text that is still being typed. To be called when the seller cancels the whole form. */
export function forgetTyping(): void {
  openField.forget();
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

/** The properties of a text field whose text stays in the field while it is being typed. */
export function useTypedText(options: Options) {
  const { value, send, pauseMs, insteadOfCells = '请逐个粘贴', sentence = false } = options;
  const [shown, show] = useState<string | null>(null);
  const typing = useRef<Typing>({ text: null, composing: null }).current;
  const latest = useRef({ value, send });
  useLayoutEffect(() => {
    latest.current = { value, send };
  });

  /** Ends the typing. Returns the text if it differs from the record's. */
  const takeText = useCallback(() => {
    const { text, timer } = typing;
    clearTimeout(timer);
    typing.text = null;
    show(null);
    return text === latest.current.value ? null : text;
  }, [typing]);

  /** Returns false when the text was refused. */
  const settle = useCallback(() => {
    const text = typing.composing ? null : takeText();
    if (text === null) return true;
    try {
      latest.current.send(text);
      return true;
    } catch (refusal) {
      void message.error(failureText(refusal));
      return false;
    }
  }, [typing, takeText]);

  /** The field was disabled or removed while the seller typed. Nobody knows whether its text was finished. */
  const cutOff = useCallback(() => {
    if (takeText() !== null) void message.warning(CUT_OFF);
  }, [takeText]);
  useLayoutEffect(() => cutOff, [cutOff]);

  /** Sends while the seller is still in the field. A refused text stays there, so that they can correct it. */
  const sendSoFar = () => {
    const { text } = typing;
    if (settle()) return;
    typing.text = text;
    show(text);
  };

  const type = (text: string) => {
    openField = {
      settle() {
        // Leaving the field ends the word, and then sends the text.
        typing.composing?.blur();
        settle();
      },
      forget: takeText,
    };
    typing.text = text;
    show(text);
    clearTimeout(typing.timer);
    if (pauseMs !== undefined) typing.timer = setTimeout(sendSoFar, pauseMs);
  };

  return {
    value: shown ?? value,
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
      if (event.key === 'Enter' && !event.nativeEvent.isComposing) settle();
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
