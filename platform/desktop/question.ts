import { pageScript } from '../page-script.ts';
import type { FirstWindow } from './first-window.ts';
import { openDialog } from './own-window.ts';
import type { Question } from './page-messages.ts';

const SIZE = { width: 440, height: 180 };

/** Asks the seller in a window of its own. Closing it counts as the first button. */
export async function ask(first: FirstWindow, question: Question): Promise<number> {
  const script = await pageScript(new URL('./question.page.ts', import.meta.url));
  const dialog = await openDialog(first, SIZE);
  try {
    return (await dialog.show<number>(script, question)) ?? 0;
  } finally {
    await dialog.close();
  }
}
