import { askWindows, DIALOG_OWNER } from './windows-script.ts';

const BOX = `${DIALOG_OWNER}
[void][Windows.Forms.MessageBox]::Show($owner, $data.text, $data.title, 'OK', 'Error')
`;

/** Tells the user why the program can't start, when there is no window yet that could. */
export async function showError(title: string, text: string): Promise<void> {
  console.error(`${title}\n${text}`);
  if (process.platform === 'win32') await askWindows(BOX, { title, text }).catch(() => {});
}
