/*
 * Lets the seller choose a folder or a save target through Windows Forms dialogs that run in
 * PowerShell. The titles, name and filter travel as data beside a fixed script, so they never
 * become part of its text.
 */
import { askPowerShell, DIALOG_OWNER } from '../powershell.ts';
import type { FileFilter, SaveTargetOptions } from './index.ts';

const FOLDER = `${DIALOG_OWNER}
$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $data.title }
if ($dialog.ShowDialog($owner) -eq 'OK') { AnswerText $dialog.SelectedPath }
`;

const SAVE = `${DIALOG_OWNER}
$dialog = New-Object Windows.Forms.SaveFileDialog
$dialog.Title = $data.title
$dialog.FileName = $data.suggestedName
$dialog.Filter = $data.filter
if ($dialog.ShowDialog($owner) -eq 'OK') { AnswerText $dialog.FileName }
`;

/** Only PowerShell can open these dialogs, and companies and security programs may block it. */
const BLOCKED = {
  failure: 'Windows 的选择窗口没有打开，PowerShell 可能被安全软件拦截。请在安全软件中允许它，然后重试',
};

export async function chooseFolder(_first: unknown, { title }: { title: string }): Promise<string | null> {
  // The script answers only after OK. An empty answer becomes null, which callers get when nothing
  // was chosen.
  return (await askPowerShell(FOLDER, { title }, BLOCKED)) || null;
}

export async function chooseSaveTarget(
  _first: unknown,
  { title, suggestedName, filters = [] }: SaveTargetOptions,
): Promise<string | null> {
  const filter = filters.map(filterText).join('|');
  return (await askPowerShell(SAVE, { title, suggestedName, filter }, BLOCKED)) || null;
}

/**
 * For example, the name "Table" with the extensions xlsx and csv gives "Table|*.xlsx;*.csv".
 */
function filterText({ name, extensions }: FileFilter): string {
  return `${name}|${extensions.map(extension => `*.${extension}`).join(';')}`;
}
