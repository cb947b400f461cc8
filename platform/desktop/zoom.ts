import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { Pipe, Session } from './pipe.ts';

/** Only an extension can set the zoom of a page. This one does nothing else. */
const EXTENSION = fileURLToPath(new URL('./zoom-extension', import.meta.url));

const CHECK_INTERVAL_MS = 10;
const MOST_CHECKS = 100;

export interface Zoom {
  factor(): Promise<number>;
  /** The browser saves the zoom for the page's origin, and uses it at the next start. */
  set(factor: number): Promise<void>;
}

export function zoomOf(pipe: Pipe, page: Session, address: string): Zoom {
  const { origin } = new URL(address);
  let extension: Promise<Session> | undefined;

  async function factor(): Promise<number> {
    const { cssVisualViewport } = await page.send('Page.getLayoutMetrics');
    // The browser's value is rounded, and differs a little.
    return Math.round((cssVisualViewport.zoom ?? 1) * 1000) / 1000;
  }

  async function set(wanted: number): Promise<void> {
    if ((await factor()) === wanted) return;
    extension ??= install(pipe);
    try {
      await apply(await extension, origin, wanted);
      // The page gets the new zoom a moment later. Until then, `factor` would return the old one.
      for (let checks = 0; checks < MOST_CHECKS && (await factor()) !== wanted; checks += 1)
        await sleep(CHECK_INTERVAL_MS);
    } catch (cause) {
      extension = undefined;
      throw new Error('显示大小没有改变，请检查浏览器是否禁用了扩展', { cause });
    }
  }

  return { factor, set };
}

async function apply(worker: Session, origin: string, factor: number): Promise<void> {
  const { exceptionDetails } = await worker.send('Runtime.evaluate', {
    expression: `(async () => {
      const tabs = await chrome.tabs.query({});
      const { id } = tabs.find(({ url }) => url.startsWith(${JSON.stringify(origin)}));
      await chrome.tabs.setZoom(id, ${factor});
    })()`,
    awaitPromise: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
}

async function install({ browser, session }: Pipe): Promise<Session> {
  const started = new Promise<string>(resolve => {
    browser.on('Target.targetCreated', ({ targetInfo: { type, targetId } }) => {
      if (type === 'service_worker') resolve(targetId);
    });
  });
  await browser.send('Extensions.loadUnpacked', { path: EXTENSION });
  const { sessionId } = await browser.send('Target.attachToTarget', {
    targetId: await started,
    flatten: true,
  });
  const worker = session(sessionId);
  // The extension answers before it has got the functions of an extension.
  for (;;) {
    const { result } = await worker.send('Runtime.evaluate', { expression: 'typeof chrome' });
    if (result.value === 'object') return worker;
    await sleep(5);
  }
}
