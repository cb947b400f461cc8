import { pageScript } from '../page-script.ts';
import { OWN_WORLD } from './first-window.ts';
import type { FrameSettings } from './page-messages.ts';
import type { Session } from './pipe.ts';

const BINDING = 'reportResized';

const script = await pageScript(new URL('./window-frame.page.ts', import.meta.url));

/** Holds a window to one page and one title, from the next page that it loads. All is sent before it first waits. */
export async function keepFrame(
  session: Session,
  settings: FrameSettings,
  onResized: () => void = () => {},
): Promise<void> {
  session.on('Runtime.bindingCalled', ({ name }) => {
    if (name === BINDING) onResized();
  });
  const source = `(${script})(${JSON.stringify(settings)}, () => ${BINDING}(''))`;
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.addBinding', { name: BINDING, executionContextName: OWN_WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: OWN_WORLD }),
  ]);
}
