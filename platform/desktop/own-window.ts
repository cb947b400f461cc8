import { readFile } from 'node:fs/promises';
import { evaluateBeside, type FirstWindow } from './first-window.ts';
import type { OpenPage } from './pages.ts';

/** The host alone fills such a window. What it shows comes from outside and is text, whatever it looks like. */
const POLICY = "default-src 'none'; style-src 'unsafe-inline'";

interface Size {
  width: number;
  height: number;
}

/** A small window that stays in front of the main one. */
export interface Dialog {
  /** Shows what a page function builds. Answers with what that answers, or with undefined when the seller closed the window. */
  show<Answer>(script: string, argument: unknown): Promise<Answer | undefined>;
  close(): Promise<void>;
}

/** Opens an empty window over the main one. It has no opener and no name: no page can reach it. */
export function openOver(first: FirstWindow, { width, height }: Size): Promise<OpenPage> {
  const open = (url: string) => `{
    const left = Math.round(screenX + (outerWidth - ${width}) / 2);
    const top = Math.round(screenY + (outerHeight - ${height}) / 2);
    const place = 'left=' + left + ',top=' + top + ',width=${width},height=${height}';
    void open('${url}', '_blank', 'popup,noopener,' + place);
  }`;
  return first.pages.open(url => evaluateBeside(first, open(url)));
}

export async function openDialog(first: FirstWindow, size: Size): Promise<Dialog> {
  const [page, style, theme] = await Promise.all([
    openOver(first, size),
    readFile(new URL('./own-window.css', import.meta.url), 'utf8'),
    evaluateBeside(first, `document.querySelector('meta[name=theme-color]')?.content ?? 'white'`),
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

/** Ends with the first of the two windows. */
async function stayInFront(first: FirstWindow, dialog: OpenPage): Promise<never> {
  for (;;) {
    await evaluateBeside(first, `new Promise(resolve => addEventListener('focus', resolve, { once: true }))`);
    await dialog.session.send('Page.bringToFront');
  }
}
