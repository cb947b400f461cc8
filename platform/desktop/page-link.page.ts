import type { ChannelMessages, EventChannel } from '../../contract/events.ts';
import type { BridgeHost, HostMessage, LinkSettings } from './page-messages.ts';

interface Asked {
  at: number;
  /** Of the last answer. Empty when the page has asked only once. */
  tag: string;
  answer?: unknown;
}

interface Command extends PromiseWithResolvers<unknown> {
  question: string;
  /** What the page knew when it asked. */
  known?: Asked;
}

type Listener = <C extends EventChannel>(channel: C, message: ChannelMessages[C]) => void;

/**
 * The page's end of the link. It returns a function that only the host can call: with it, the host sends text to the
 * page, and gets the text that the page has to send. Each line of the text is one message.
 */
export default function linkPage<Settings>(
  { origin, pieceLength, bridgeSettings }: LinkSettings<Settings>,
  bridge: (host: BridgeHost<Settings>) => void,
) {
  if (window !== window.top || location.origin !== origin) return;

  const pollMs = 60_000;
  const commands = new Map<number, Command>();
  /** The questions of the last minute, the newest last. What is asked again is polled, so its answer is kept. */
  const asked = new Map<string, Asked>();
  const listeners: Listener[] = [];
  let lastId = 0;
  let unsent = '';
  let received = '';
  /** Answers the host's open call. */
  let answerCall: ((piece: string) => void) | undefined;

  bridge({
    settings: bridgeSettings,
    async send(message) {
      const id = ++lastId;
      const question = JSON.stringify(message);
      const known = remember(question);
      unsent += `${JSON.stringify([id, message, known?.tag])}\n`;
      const answer = Promise.withResolvers<unknown>();
      commands.set(id, { ...answer, question, known });
      answerCall?.(nextPiece());
      answerCall = undefined;
      return answer.promise;
    },
    receive: listener => listeners.push(listener as Listener),
  });

  return (piece: string, forCommand: boolean): Promise<string> | string | undefined => {
    received += piece;
    if (piece.includes('\n')) {
      const lines = received.split('\n');
      received = lines.pop() ?? '';
      for (const line of lines) handle(JSON.parse(line));
    }
    if (!forCommand) return undefined;
    return unsent === '' ? new Promise(resolve => (answerCall = resolve)) : nextPiece();
  };

  /** Returns what was known of the question before. Nobody polls with a long one, and it would only take up memory. */
  function remember(question: string): Asked | undefined {
    if (question.length > pieceLength) return undefined;
    const at = performance.now();
    for (const [earlier, last] of asked) {
      if (at - last.at < pollMs) break;
      asked.delete(earlier);
    }
    const known = asked.get(question);
    asked.delete(question);
    asked.set(question, { tag: '', ...known, at });
    return known;
  }

  function nextPiece(): string {
    const piece = unsent.slice(0, pieceLength);
    unsent = unsent.slice(pieceLength);
    return piece;
  }

  function handle(message: HostMessage): void {
    if (message[0] === 'event') {
      for (const listener of listeners) {
        try {
          listener(message[1], message[2]);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const [outcome, id, value, tag] = message;
    const command = commands.get(id);
    commands.delete(id);
    if (outcome === 'failed') command?.reject(new Error(value));
    else if (outcome === 'same') command?.resolve(command.known?.answer);
    else {
      const last = tag && asked.get(command?.question ?? '');
      if (last) Object.assign(last, { tag, answer: value });
      command?.resolve(value);
    }
  }
}
