import type { ChannelMessages, EventChannel } from '../../contract/events.ts';
import type { BridgeHost, HostMessage, LinkSettings } from './page-messages.ts';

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

  const commands = new Map<number, PromiseWithResolvers<unknown>>();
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
      unsent += `${JSON.stringify([id, message])}\n`;
      const answer = Promise.withResolvers<unknown>();
      commands.set(id, answer);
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
    const [outcome, id, value] = message;
    const answer = commands.get(id);
    commands.delete(id);
    if (outcome === 'failed') answer?.reject(new Error(value));
    else answer?.resolve(value);
  }
}
