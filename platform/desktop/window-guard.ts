import { pageScript } from '../page-script.ts';
import { ISOLATED_WORLD } from './first-window.ts';
import type { GuardSettings } from './page-messages.ts';
import type { Session } from './pipe.ts';

const BINDING = 'reportResized';

const script = await pageScript(new URL('./window-guard.page.ts', import.meta.url));

/**
 * Keeps a window at one page and one title, beginning with the next page that it loads. All commands are sent before
 * the function waits for the first answer.
 */
export async function guardWindow(
  session: Session,
  settings: GuardSettings,
  onResized: () => void = () => {},
): Promise<void> {
  session.on('Runtime.bindingCalled', ({ name }) => {
    if (name === BINDING) onResized();
  });
  const source = `(${script})(${JSON.stringify(settings)}, () => ${BINDING}(''))`;
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.addBinding', { name: BINDING, executionContextName: ISOLATED_WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: ISOLATED_WORLD }),
  ]);
}
