import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { Pipe, Session } from './pipe.ts';

/** Only an extension may set the zoom of a page; this one does nothing else. */
const EXTENSION = fileURLToPath(new URL('./zoom-extension', import.meta.url));

const LOOK_MS = 10;
const MOST_LOOKS = 100;

export interface Zoom {
  factor(): Promise<number>;
  /** The browser keeps it with the origin: the next start begins with it. */
  set(factor: number): Promise<void>;
}

export function zoomOf(pipe: Pipe, page: Session, address: string): Zoom {
  const { origin } = new URL(address);
  let extension: Promise<Session> | undefined;

  async function factor(): Promise<number> {
    const { cssVisualViewport } = await page.send('Page.getLayoutMetrics');
    // The browser counts in steps of its own, which are a little off.
    return Math.round((cssVisualViewport.zoom ?? 1) * 1000) / 1000;
  }

  async function set(wanted: number): Promise<void> {
    if ((await factor()) === wanted) return;
    extension ??= install(pipe);
    try {
      await apply(await extension, origin, wanted);
      // The page takes it over a moment later; until then it would be read back as it was.
      for (let looks = 0; looks < MOST_LOOKS && (await factor()) !== wanted; looks += 1) await sleep(LOOK_MS);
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
  // It can be spoken to before it has been given what extensions may do.
  for (;;) {
    const { result } = await worker.send('Runtime.evaluate', { expression: 'typeof chrome' });
    if (result.value === 'object') return worker;
    await sleep(5);
  }
}
