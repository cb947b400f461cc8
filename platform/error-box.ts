import { askPowerShell, DIALOG_OWNER } from './powershell.ts';

const BOX = `${DIALOG_OWNER}
[void][Windows.Forms.MessageBox]::Show($owner, $data.text, $data.title, 'OK', 'Error')
`;

/** Shows the user why the program can't start. At this time, it has no window of its own. */
export async function showError(title: string, text: string): Promise<void> {
  console.error(`${title}\n${text}`);
  if (process.platform === 'win32') await askPowerShell(BOX, { title, text }).catch(() => {});
}
