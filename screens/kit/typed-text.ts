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
  /** Takes over what was typed. A refusal is shown, and the field goes back to what the record holds. */
  send(text: string): void;
  /** Also sends when no key was pressed for so many milliseconds; else only on Enter and when the field is left. */
  pause?: number;
  /** What the user is to do when several cells of a spreadsheet are pasted: in one field they would run together. */
  insteadOfCells?: string;
  /** Holds a sentence: one that is pasted in several lines is no column of cells, and the browser joins it. */
  sentence?: boolean;
}

interface Typing {
  /** What was typed and not sent yet. */
  text: string | null;
  /** The field while an input method puts a word together in it. */
  composing: HTMLElement | null;
  timer?: ReturnType<typeof setTimeout>;
}

/** The field that holds unsent text. There is one at most: leaving a field sends its text. */
let openField = { settle() {}, forget() {} };

/** Sends what is still being typed, before something else is done with the record. Ends a word that isn't finished. */
export function settleTyping(): void {
  openField.settle();
}

/** Drops what is still being typed, for whoever gives up the whole form. */
export function forgetTyping(): void {
  openField.forget();
}

const CUT_OFF = '刚才输入的内容没有保存，请核对';

/** Whether a field can't be typed in any more. */
function isClosed(field: Element): boolean {
  return field.matches(':disabled, [inert] *');
}

/**
 * Ends the typing in a field that was left. Under the mouse that waits for the click: what is sent may move the page,
 * and the click would miss. It counts on what was typed, and does nothing when that is refused.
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
  // Of a press on a disabled field, and of one that becomes a drag, the page hears nothing else.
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
  const { value, send, pause, insteadOfCells = '请逐个粘贴', sentence = false } = options;
  const [shown, show] = useState<string | null>(null);
  const typing = useRef<Typing>({ text: null, composing: null }).current;
  const latest = useRef({ value, send });
  useLayoutEffect(() => {
    latest.current = { value, send };
  });

  /** Ends the typing. Answers the text if it says something new. */
  const takeText = useCallback(() => {
    const { text, timer } = typing;
    clearTimeout(timer);
    typing.text = null;
    show(null);
    return text === latest.current.value ? null : text;
  }, [typing]);

  /** Answers false when the text was refused. */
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

  /** The field was closed or taken away under the cursor. Nobody knows whether its text was finished. */
  const cutOff = useCallback(() => {
    if (takeText() !== null) void message.warning(CUT_OFF);
  }, [takeText]);
  useLayoutEffect(() => cutOff, [cutOff]);

  /** A text that is refused by now stays: whoever is still in the field can put it right. */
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
    if (pause !== undefined) typing.timer = setTimeout(sendSoFar, pause);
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
      // Behind another window, the cursor still stands in the field.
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
