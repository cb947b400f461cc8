import { message } from 'antd';
import {
  type ClipboardEvent,
  type FocusEvent,
  type KeyboardEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { failureText } from './ui-report.ts';
import { dropOpenText, noteOpenText } from './unsaved-texts.ts';

const LONGEST_QUOTE = 30;

interface Options {
  /** What the record holds. */
  value: string;
  /**
   * Takes over the typed text. When it throws, the text stays in the field, marked, with the message beside it. With a
   * promise, the field shows the text until the record has it.
   */
  send(text: string): void | Promise<void>;
  /**
   * Also sends the text after this pause without a key. Without it, the text is sent only with Enter and when the field
   * loses the focus.
   */
  pauseMs?: number;
  /** The message when several cells of a spreadsheet are pasted. In one field, their texts would run together. */
  insteadOfCells?: string;
  /** Called with Enter, unless the text was refused. */
  enter?(event: KeyboardEvent): void;
  /** The field contains a sentence. So a pasted text with several lines isn't treated as several cells. */
  sentence?: boolean;
}

/** What a field shows in place of the record's value. */
interface Shown {
  /** The typed text that the record hasn't taken over yet. */
  text: string | null;
  /** Why the text was refused. Empty while nobody has refused it. */
  refusal: string;
}

const CUT_OFF = '刚才输入的内容没有保存，请核对';

/** Whether a field can't be typed in any more. */
function isClosed(field: Element): boolean {
  return field.matches(':disabled, [inert] *');
}

/**
 * Ends the typing in a field that has lost the focus. While the mouse is pressed, this waits for the click: the sent
 * text may move the page, and the click would miss its button.
 */
export function settleWithClick(settle: () => void): void {
  if (!document.querySelector(':active')) {
    settle();
    return;
  }
  // After a press on a disabled field, or after a drag, there is no click. One of these events comes instead.
  const ends = ['pointerup', 'pointercancel'];
  const release = () => {
    for (const end of ends) window.removeEventListener(end, release, true);
    // Not every press becomes a click.
    setTimeout(() => {
      window.removeEventListener('click', settle, true);
      settle();
    });
  };
  window.addEventListener('click', settle, { capture: true, once: true });
  for (const end of ends) window.addEventListener(end, release, true);
}

/** Keeps several cells of a spreadsheet out of a field: from the prices 29 and 39, it would make 2939. */
export function refuseCells(event: ClipboardEvent, instead: string, between = /[\t\n]/): void {
  if (!between.test(event.clipboardData.getData('text').trim())) return;
  event.preventDefault();
  void message.error(`复制的内容有多个单元格，${instead}`);
}

const NOTHING_TYPED: Shown = { text: null, refusal: '' };

/** The text of one field, from the first key until the record has taken it over. */
function createTyping(record: { current: Pick<Options, 'value' | 'send'> }, show: (shown: Shown) => void) {
  let now = NOTHING_TYPED;
  let field: HTMLElement | null = null;
  /** The field in which an input method is putting a word together. */
  let composing: HTMLElement | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Closes the toast with the reason for a refusal. */
  let toast: (() => void) | undefined;
  /** What the record is about to take over. */
  let sent: Shown | undefined;

  function keep(next: Shown): void {
    now = next;
    show(next);
    if (!field) return;
    if (next.text === null) dropOpenText(field);
    else noteOpenText({ field, refusal: next.refusal, settle: finish, forget, hideToast });
  }

  /** Ends the typing. Returns the text if it differs from the record's, or from what the record is about to have. */
  function take(): string | null {
    const { text } = now;
    clearTimeout(timer);
    if (sent && (text === null || text === sent.text)) {
      if (now !== sent) showSent(sent);
      return null;
    }
    keep(NOTHING_TYPED);
    return text === record.current.value && !sent ? null : text;
  }

  /** The seller is done with this text, so it isn't an open one. */
  function showSent(shown: Shown): void {
    hideToast();
    keep(NOTHING_TYPED);
    sent = shown;
    now = shown;
    show(shown);
  }

  async function follow(text: string, answer: Promise<void>): Promise<void> {
    const own: Shown = { text, refusal: '' };
    showSent(own);
    const failure = await answer.then(
      () => null,
      (reason: unknown) => ({ reason }),
    );
    // A newer text is on its way.
    if (sent !== own) return;
    sent = undefined;
    // The seller may be typing again.
    if (now !== own) return;
    if (failure) refuse(text, failure.reason);
    else keep(NOTHING_TYPED);
  }

  function settle(): void {
    const { refusal: known } = now;
    const text = composing ? null : take();
    if (text === null) return;
    try {
      const answer = record.current.send(text);
      if (answer) void follow(text, answer);
    } catch (failure) {
      refuse(text, failure, known);
    }
  }

  function refuse(text: string, failure: unknown, known = ''): void {
    const refusal = withShortQuote(failureText(failure), text.trim());
    // Nobody could correct it.
    if (!field?.isConnected) return void message.error(refusal);
    const isLeft = field !== document.activeElement;
    if (isLeft && refusal !== known) tell(refusal);
    // Who empties a field and leaves it has nothing to correct: it shows the record's value again.
    keep(isLeft && text.trim() === '' ? NOTHING_TYPED : { text, refusal });
  }

  /** When a click leads the seller back to the field at once, they read the reason there. */
  function tell(refusal: string): void {
    setTimeout(() => {
      if (now.refusal === refusal && field !== document.activeElement) toast = message.error(refusal);
    });
  }

  function hideToast(): void {
    toast?.();
    toast = undefined;
  }

  function forget(): void {
    hideToast();
    take();
  }

  function finish(): void {
    // Leaving the field ends the word, and then sends the text.
    composing?.blur();
    settle();
  }

  /** The field was disabled or removed while the seller typed. Nobody knows whether its text was finished. */
  function cutOff(): void {
    if (take() !== null) void message.warning(CUT_OFF);
  }

  return {
    forget,
    settle,
    isRefused: () => now.refusal !== '',
    type(text: string, pauseMs?: number): void {
      hideToast();
      if (field) dropOpenText(field);
      field = document.activeElement as HTMLElement;
      keep({ text, refusal: '' });
      clearTimeout(timer);
      if (pauseMs !== undefined) timer = setTimeout(settle, pauseMs);
    },
    compose(field: HTMLElement | null): void {
      composing = field;
    },
    cutOff,
    /** Nobody could correct a refused text in a closed field. */
    leaveClosedField(): void {
      if (now.refusal && field && isClosed(field)) cutOff();
    },
    /** A newer value takes the place of a refused text, but not under the cursor. */
    giveWay(): void {
      if (now.refusal && field !== document.activeElement) forget();
    },
  };
}

/** The properties of a text field whose text stays in the field while it is being typed, and after it was refused. */
export function useTypedText(options: Options) {
  const { value, send, pauseMs, insteadOfCells = '请逐个粘贴', enter, sentence = false } = options;
  const [shown, show] = useState(NOTHING_TYPED);
  const record = useRef({ value, send });
  const [typing] = useState(() => createTyping(record, show));
  useLayoutEffect(() => {
    record.current = { value, send };
  });
  useLayoutEffect(() => typing.cutOff, [typing]);
  useLayoutEffect(typing.leaveClosedField);
  useLayoutEffect(typing.giveWay, [value]);

  return {
    value: shown.text ?? value,
    ...(shown.refusal !== '' && { status: 'error' as const, title: shown.refusal, 'aria-invalid': true }),
    onChange: (event: { target: { value: string } }) => typing.type(event.target.value, pauseMs),
    onPaste: (event: ClipboardEvent) => refuseCells(event, insteadOfCells, sentence ? /\t/ : undefined),
    onBlur: (event?: FocusEvent) => {
      // Another window has the focus now, and the cursor is still in the field.
      if (event && document.activeElement === event.target) return;
      if (event && isClosed(event.target)) typing.cutOff();
      else if (event) settleWithClick(typing.settle);
      else typing.settle();
    },
    onKeyDown: (event: KeyboardEvent) => {
      if (event.nativeEvent.isComposing) return;
      // A refused text must not submit its form.
      if (event.key === 'Enter') {
        typing.settle();
        if (typing.isRefused()) event.preventDefault();
        else enter?.(event);
      }
      if (event.key === 'Escape' && typing.isRefused()) {
        typing.forget();
        // The next Escape closes the dialog.
        event.stopPropagation();
      }
    },
    onCompositionStart: (event: { currentTarget: HTMLElement }) => typing.compose(event.currentTarget),
    onCompositionEnd: (event: { currentTarget: { value: string } }) => {
      typing.compose(null);
      typing.type(event.currentTarget.value, pauseMs);
    },
  };
}

/** The reason follows the quoted text. After a long text was pasted into the wrong field, nobody would see it. */
function withShortQuote(refusal: string, typed: string): string {
  return typed.length > LONGEST_QUOTE
    ? refusal.replace(typed, () => `${typed.slice(0, LONGEST_QUOTE)}…`)
    : refusal;
}
