import { pageScript } from '../page-script.ts';
import type { FirstWindow } from './first-window.ts';
import type { Question } from './page-messages.ts';
import { openDialog } from './popup-window.ts';

const SIZE = { width: 440, height: 180 };

/** Asks the seller in a separate window. Closing it counts as the first button. */
export async function ask(first: FirstWindow, question: Question): Promise<number> {
  const script = await pageScript(new URL('./question.page.ts', import.meta.url));
  const dialog = await openDialog(first, SIZE);
  try {
    return (await dialog.show<number>(script, question)) ?? 0;
  } finally {
    await dialog.close();
  }
}
