import { randomUUID } from 'node:crypto';
import { setImmediate as restOfTurn } from 'node:timers/promises';
import { messageOf } from '../failure.ts';
import { pageScript } from '../page-script.ts';
import type { FirstWindow } from './first-window.ts';
import type { MainWindow, MainWindowOptions } from './index.ts';
import type { HostMessage, LinkSettings } from './page-messages.ts';
import type { Session } from './pipe.ts';

type Tell = (message: HostMessage) => void;
type LinkOptions = Pick<MainWindowOptions, 'bridge' | 'bridgeSettings' | 'onCommand'>;

/** The browser takes far longer over one long text than over the same in pieces. */
const PIECE_LENGTH = 200_000;

const script = await pageScript(new URL('./page-link.page.ts', import.meta.url));

/** Joins every page that the window loads at its address to the host. No other page or frame has a way to it. */
export async function linkPage(
  { session, frame, address }: FirstWindow,
  { bridge, bridgeSettings, onCommand }: LinkOptions,
): Promise<MainWindow['post']> {
  const { origin } = new URL(address);
  // A constant of the page's own scope, out of reach of every script that doesn't know its name.
  const link = `vendara_${randomUUID().replaceAll('-', '')}`;
  let tell: Tell | undefined;

  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData.frameId !== frame || !context.auxData.isDefault) return;
    tell = context.origin === origin ? talk(session, context.id, link, onCommand) : undefined;
  });
  const settings: LinkSettings<unknown> = { origin, pieceLength: PIECE_LENGTH, bridgeSettings };
  // Strict, so that no script of the page gets hold of it by way of the call stack.
  const source = `'use strict'; const ${link} = (${script})(${JSON.stringify(settings)}, ${bridge});`;
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
  ]);
  return (channel, message) => tell?.(['event', channel, message]);
}

/**
 * Always has a question open to the page, whose answer is the page's next command. What the host has to say travels
 * with the next question: a command that is answered quickly costs one way there and back.
 */
function talk(session: Session, contextId: number, link: string, onCommand: LinkOptions['onCommand']): Tell {
  let unsaid = '';
  let asking = false;

  async function say(ask: boolean): Promise<string> {
    const piece = unsaid.slice(0, PIECE_LENGTH);
    unsaid = unsaid.slice(PIECE_LENGTH);
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: `${link}(${JSON.stringify(piece)},${ask})`,
      contextId,
      awaitPromise: ask,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error('The page has no link');
    return result.value;
  }

  function sayAllBut(length: number): void {
    while (unsaid.length > length) say(false).catch(() => {});
  }

  async function listen(): Promise<never> {
    let heard = '';
    for (;;) {
      sayAllBut(PIECE_LENGTH);
      asking = true;
      const piece = await say(true);
      asking = false;
      heard += piece;
      if (!piece.includes('\n')) continue;
      const lines = heard.split('\n');
      heard = lines.pop() ?? '';
      for (const line of lines) serve(JSON.parse(line));
      // What is answered by then travels with the next question.
      await restOfTurn();
    }
  }

  function serve([id, message]: [number, unknown]): void {
    onCommand(message)
      .then(result => tell(result === undefined ? ['done', id] : ['done', id, result]))
      .catch(error => tell(['failed', id, messageOf(error)]));
  }

  function tell(message: HostMessage): void {
    unsaid += `${JSON.stringify(message)}\n`;
    if (asking) sayAllBut(0);
  }

  // It ends with the page.
  listen().catch(() => {});
  return tell;
}
