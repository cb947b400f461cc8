import { readFile } from 'node:fs/promises';
import { evaluateIsolated, type FirstWindow } from './first-window.ts';
import type { OpenPage } from './pages.ts';

/** Only the host writes into this window. The texts may come from outside, so they must never run as code. */
const POLICY = "default-src 'none'; style-src 'unsafe-inline'";

interface Size {
  width: number;
  height: number;
}

/** A small window that stays in front of the main window. */
export interface Dialog {
  /**
   * Runs a page function that fills the window, and returns its result. Undefined when the seller has closed the
   * window.
   */
  show<Answer>(script: string, argument: unknown): Promise<Answer | undefined>;
  close(): Promise<void>;
}

/** Opens an empty window in front of the main one. It has no opener and no name, so that no page can reach it. */
export function openPopup(first: FirstWindow, { width, height }: Size): Promise<OpenPage> {
  const open = (url: string) => `{
    const left = Math.round(screenX + (outerWidth - ${width}) / 2);
    const top = Math.round(screenY + (outerHeight - ${height}) / 2);
    const place = 'left=' + left + ',top=' + top + ',width=${width},height=${height}';
    void open('${url}', '_blank', 'popup,noopener,' + place);
  }`;
  return first.pages.open(url => evaluateIsolated(first, open(url)));
}

export async function openDialog(first: FirstWindow, size: Size): Promise<Dialog> {
  const [page, style, theme] = await Promise.all([
    openPopup(first, size),
    readFile(new URL('./popup-window.css', import.meta.url), 'utf8'),
    evaluateIsolated(first, `document.querySelector('meta[name=theme-color]')?.content ?? 'white'`),
  ]);
  const { session } = page;
  await session.send('Runtime.evaluate', {
    expression: `{
      document.documentElement.lang = 'zh-CN';
      const policy = document.createElement('meta');
      policy.httpEquiv = 'Content-Security-Policy';
      policy.content = ${JSON.stringify(POLICY)};
      document.head.append(policy);
      document.documentElement.style.setProperty('--background', ${JSON.stringify(theme.value)});
      document.head.append(Object.assign(document.createElement('style'), { textContent: ${JSON.stringify(style)} }));
    }`,
  });
  stayInFront(first, page).catch(() => {});

  return {
    async show(script, argument) {
      const shown = session.send('Runtime.evaluate', {
        expression: `{
          document.body.replaceChildren();
          const answer = (${script})(${JSON.stringify(argument)});
          resizeBy(0, document.body.offsetHeight - innerHeight);
          answer;
        }`,
        awaitPromise: true,
        returnByValue: true,
      });
      const answer = await shown.catch(() => undefined);
      if (answer?.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
      return answer?.result.value;
    },
    async close() {
      await page.close().catch(() => {});
    },
  };
}

/** It ends with an error when one of the two windows is closed. */
async function stayInFront(first: FirstWindow, dialog: OpenPage): Promise<never> {
  for (;;) {
    await evaluateIsolated(
      first,
      `new Promise(resolve => addEventListener('focus', resolve, { once: true }))`,
    );
    await dialog.session.send('Page.bringToFront');
  }
}
