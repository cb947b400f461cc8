import type { ChannelMessages, EventChannel } from '../../contract/events.ts';
import type { BridgeHost, HostMessage, LinkSettings } from './page-messages.ts';

type Listener = <C extends EventChannel>(channel: C, message: ChannelMessages[C]) => void;

/** The page's end of the link. It answers with what takes the host's messages, which stays with the host. */
export default function linkPage<Settings>(
  { binding, origin, pieceLength, bridgeSettings }: LinkSettings<Settings>,
  bridge: (host: BridgeHost<Settings>) => void,
) {
  const scope = window as unknown as Record<string, (piece: string) => void>;
  const post = scope[binding];
  delete scope[binding];
  if (!post || window !== window.top || location.origin !== origin) return;

  const open = new Map<number, PromiseWithResolvers<unknown>>();
  const listeners: Listener[] = [];
  let last = 0;
  let received = '';

  bridge({
    settings: bridgeSettings,
    async send(message) {
      const id = ++last;
      const text = JSON.stringify([id, message]);
      const answer = Promise.withResolvers<unknown>();
      open.set(id, answer);
      for (let start = 0; start < text.length; start += pieceLength) {
        const more = start + pieceLength < text.length;
        post((more ? '+' : '.') + text.slice(start, start + pieceLength));
      }
      return answer.promise;
    },
    receive: listener => listeners.push(listener as Listener),
  });

  return (piece: string, more: boolean) => {
    received += piece;
    if (more) return;
    const message: HostMessage = JSON.parse(received);
    received = '';
    if (message[0] === 'event') {
      for (const listener of listeners) listener(message[1], message[2]);
      return;
    }
    const [outcome, id, value] = message;
    const answer = open.get(id);
    open.delete(id);
    if (outcome === 'failed') answer?.reject(new Error(value));
    else answer?.resolve(value);
  };
}
