import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { askPowerShell, DIALOG_OWNER } from './powershell.ts';
import { windowsTool } from './system.ts';

const BOX = `${DIALOG_OWNER}
[void][Windows.Forms.MessageBox]::Show($owner, $data.text, $data.title, 'OK', 'Error')
`;

/** Shows the user why the program can't start. At this time, it has no window of its own. */
export async function showError(title: string, text: string): Promise<void> {
  console.error(`${title}\n${text}`);
  if (process.platform !== 'win32') return;
  await askPowerShell(BOX, { title, text })
    .catch(() => showInEditor(title, text))
    .catch(() => {});
}

/** Companies and security programs may block PowerShell. */
function showInEditor(title: string, text: string): void {
  const editor = windowsTool(process, 'notepad.exe');
  if (!editor) return;
  const file = join(tmpdir(), `${title}.txt`);
  // Without the mark at the start, older editors take the text for another encoding.
  writeFileSync(file, `\uFEFF${title}\r\n\r\n${text}`);
  // `detached`: it stays open when this process ends.
  const opened = spawn(editor, [file], { detached: true, stdio: 'ignore' });
  opened.on('error', () => {}).unref();
}
