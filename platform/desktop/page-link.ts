import { randomUUID } from 'node:crypto';
import { setImmediate as afterEvents } from 'node:timers/promises';
import { messageOf } from '../failure.ts';
import { pageScript } from '../page-script.ts';
import { answerTag } from './answer-tag.ts';
import type { FirstWindow } from './first-window.ts';
import type { MainWindow, MainWindowOptions } from './index.ts';
import type { HostMessage, LinkSettings, PageMessage } from './page-messages.ts';
import type { Session } from './pipe.ts';

type Send = (message: HostMessage) => void;
type LinkOptions = Pick<MainWindowOptions, 'bridge' | 'bridgeSettings' | 'onCommand'>;

/** The browser is much slower with one long text than with the same text in pieces. */
const PIECE_LENGTH = 200_000;

const script = await pageScript(new URL('./page-link.page.ts', import.meta.url));

/** Connects every page that the window loads at its address with the host. Other pages and frames get no connection. */
export async function linkPage(
  { session, frame, address }: FirstWindow,
  { bridge, bridgeSettings, onCommand }: LinkOptions,
): Promise<MainWindow['post']> {
  const { origin } = new URL(address);
  // A constant of the page with a random name: the page's scripts can't find it.
  const link = `vendara_${randomUUID().replaceAll('-', '')}`;
  let send: Send | undefined;

  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData.frameId !== frame || !context.auxData.isDefault) return;
    send = context.origin === origin ? connect(session, context.id, link, onCommand) : undefined;
  });
  const settings: LinkSettings<unknown> = { origin, pieceLength: PIECE_LENGTH, bridgeSettings };
  // In strict mode, the page's scripts can't get the function from the call stack.
  const source = `'use strict'; const ${link} = (${script})(${JSON.stringify(settings)}, ${bridge});`;
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
  ]);
  return (channel, message) => send?.(['event', channel, message]);
}

/**
 * Exchanges messages with the page. The host can always call the page, but not the other way round. So one call of the
 * host is always open, and the page answers it with its next command. The host's own messages go with the next call.
 * So a command that is answered quickly needs only one call.
 */
function connect(
  session: Session,
  contextId: number,
  link: string,
  onCommand: LinkOptions['onCommand'],
): Send {
  let unsent = '';
  let callIsOpen = false;

  /** Sends the next piece of text. With `forCommand`, the call stays open until the page has a command. */
  async function call(forCommand: boolean): Promise<string> {
    const piece = unsent.slice(0, PIECE_LENGTH);
    unsent = unsent.slice(PIECE_LENGTH);
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: `${link}(${JSON.stringify(piece)},${forCommand})`,
      contextId,
      awaitPromise: forCommand,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error('The page has no link');
    return result.value;
  }

  /** Sends pieces until at most this many characters are left. */
  function sendDownTo(length: number): void {
    while (unsent.length > length) call(false).catch(() => {});
  }

  async function receiveCommands(): Promise<never> {
    let received = '';
    for (;;) {
      sendDownTo(PIECE_LENGTH);
      callIsOpen = true;
      const piece = await call(true);
      callIsOpen = false;
      received += piece;
      if (!piece.includes('\n')) continue;
      const lines = received.split('\n');
      received = lines.pop() ?? '';
      for (const line of lines) answer(JSON.parse(line));
      // Answers that are ready by then go with the next call.
      await afterEvents();
    }
  }

  function answer([id, message, known]: PageMessage): void {
    onCommand(message)
      .then(result => {
        if (result === undefined) return send(['done', id]);
        if (typeof known !== 'string') return send(['done', id, result]);
        const tag = answerTag(result);
        send(tag === known ? ['same', id] : ['done', id, result, tag]);
      })
      .catch(error => send(['failed', id, messageOf(error)]));
  }

  function send(message: HostMessage): void {
    unsent += `${JSON.stringify(message)}\n`;
    if (callIsOpen) sendDownTo(0);
  }

  // It ends with an error when the page is closed or replaced.
  receiveCommands().catch(() => {});
  return send;
}
