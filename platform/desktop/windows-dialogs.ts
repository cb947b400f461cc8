import { askWindows } from '../windows-script.ts';
import type { FileFilter, SaveTargetOptions } from './index.ts';

/*
 * A program without a window of its own has to lend the dialog one to stand in front of. The system hides the very
 * first window of a hidden process: this one, which nobody needs to see.
 */
const OWNER = `
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.StartPosition = 'CenterScreen'
$owner.Show()
$owner.Activate()
`;

const FOLDER = `${OWNER}
$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $data.title }
if ($dialog.ShowDialog($owner) -eq 'OK') { AnswerText $dialog.SelectedPath }
`;

const SAVE = `${OWNER}
$dialog = New-Object Windows.Forms.SaveFileDialog
$dialog.Title = $data.title
$dialog.FileName = $data.suggestedName
$dialog.Filter = $data.filter
if ($dialog.ShowDialog($owner) -eq 'OK') { AnswerText $dialog.FileName }
`;

export async function chooseFolder(_first: unknown, { title }: { title: string }): Promise<string | null> {
  return (await askWindows(FOLDER, { title })) || null;
}

export async function chooseSaveTarget(
  _first: unknown,
  { title, suggestedName, filters = [] }: SaveTargetOptions,
): Promise<string | null> {
  const filter = filters.map(filterText).join('|');
  return (await askWindows(SAVE, { title, suggestedName, filter })) || null;
}

function filterText({ name, extensions }: FileFilter): string {
  return `${name}|${extensions.map(extension => `*.${extension}`).join(';')}`;
}
