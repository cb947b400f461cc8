import type { ChannelMessages, EventChannel } from '../../contract/events.ts';
import type { BridgeHost, HostMessage, LinkSettings } from './page-messages.ts';

type Listener = <C extends EventChannel>(channel: C, message: ChannelMessages[C]) => void;

/**
 * The page's end of the link: two streams of lines. It answers with the function that the host alone can call, to
 * tell the page something and to ask for what the page has to say.
 */
export default function linkPage<Settings>(
  { origin, pieceLength, bridgeSettings }: LinkSettings<Settings>,
  bridge: (host: BridgeHost<Settings>) => void,
) {
  if (window !== window.top || location.origin !== origin) return;

  const open = new Map<number, PromiseWithResolvers<unknown>>();
  const listeners: Listener[] = [];
  let last = 0;
  let sent = '';
  let received = '';
  let hand: ((piece: string) => void) | undefined;

  bridge({
    settings: bridgeSettings,
    async send(message) {
      const id = ++last;
      sent += `${JSON.stringify([id, message])}\n`;
      const answer = Promise.withResolvers<unknown>();
      open.set(id, answer);
      hand?.(nextPiece());
      hand = undefined;
      return answer.promise;
    },
    receive: listener => listeners.push(listener as Listener),
  });

  return (piece: string, ask: boolean): Promise<string> | string | undefined => {
    received += piece;
    if (piece.includes('\n')) {
      const lines = received.split('\n');
      received = lines.pop() ?? '';
      for (const line of lines) hear(JSON.parse(line));
    }
    if (!ask) return undefined;
    return sent === '' ? new Promise(resolve => (hand = resolve)) : nextPiece();
  };

  function nextPiece(): string {
    const piece = sent.slice(0, pieceLength);
    sent = sent.slice(pieceLength);
    return piece;
  }

  function hear(message: HostMessage): void {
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
    const answer = open.get(id);
    open.delete(id);
    if (outcome === 'failed') answer?.reject(new Error(value));
    else answer?.resolve(value);
  }
}
