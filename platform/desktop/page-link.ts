import { randomUUID } from 'node:crypto';
import { pageScript } from '../page-script.ts';
import type { MainWindow, MainWindowOptions } from './index.ts';
import type { HostMessage, LinkSettings } from './page-messages.ts';
import type { Session } from './pipe.ts';

type LinkOptions = Pick<MainWindowOptions, 'address' | 'bridge' | 'bridgeSettings' | 'onCommand'>;

/** The browser takes far longer over one long text than over the same in pieces. */
const PIECE_LENGTH = 200_000;

const script = await pageScript(new URL('./page-link.page.ts', import.meta.url));

/** Joins every page that the window loads at its address to the host, with one message each way for a command. */
export async function linkPage(
  session: Session,
  mainFrame: string,
  { address, bridge, bridgeSettings, onCommand }: LinkOptions,
): Promise<MainWindow['post']> {
  const { origin } = new URL(address);
  const binding = randomName();
  // A constant of the page's own scope, out of reach of every script that doesn't know its name.
  const receiver = randomName();
  let page: number | undefined;
  let received = '';

  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData.frameId !== mainFrame || !context.auxData.isDefault) return;
    page = context.origin === origin ? context.id : undefined;
    received = '';
  });
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== binding || executionContextId !== page) return;
    received += payload.slice(1);
    if (payload[0] === '+') return;
    const [command, message] = JSON.parse(received);
    received = '';
    onCommand(message)
      .then(result =>
        tell(executionContextId, result === undefined ? ['done', command] : ['done', command, result]),
      )
      .catch(error =>
        tell(executionContextId, ['failed', command, error instanceof Error ? error.message : `${error}`]),
      );
  });

  function tell(contextId: number, message: HostMessage): void {
    const text = JSON.stringify(message);
    for (let start = 0; start < text.length; start += PIECE_LENGTH) {
      const more = start + PIECE_LENGTH < text.length;
      const expression = `${receiver}(${JSON.stringify(text.slice(start, start + PIECE_LENGTH))},${more})`;
      // Whoever asked may have been closed or reloaded since.
      session.send('Runtime.evaluate', { expression, contextId }).catch(() => {});
    }
  }

  const settings: LinkSettings<unknown> = { binding, origin, pieceLength: PIECE_LENGTH, bridgeSettings };
  const source = `const ${receiver} = (${script})(${JSON.stringify(settings)}, ${bridge});`;
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: binding }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
  ]);
  return (channel, message) => {
    if (page !== undefined) tell(page, ['event', channel, message]);
  };
}

function randomName(): string {
  return `vendara_${randomUUID().replaceAll('-', '')}`;
}
