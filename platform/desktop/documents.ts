import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { askWindows } from '../windows-script.ts';
import type { FirstWindow } from './first-window.ts';
import type { DocumentWindow } from './index.ts';
import { openOver } from './own-window.ts';
import { answerRequests } from './requests.ts';
import { keepFrame } from './window-frame.ts';

/** Another host than the main page's, whose zoom it doesn't share. */
const ORIGIN = 'https://vendara-document';

const OPEN = `
$start = New-Object Diagnostics.ProcessStartInfo -Property @{ FileName = $data.path; UseShellExecute = $true }
[void][Diagnostics.Process]::Start($start)
`;

/** The page holds its document and nothing else. */
const POLICY = "default-src 'none'; style-src 'unsafe-inline'; frame-src 'self'";

/** The document stands in a page of the program's own, which keeps the title and is all that the window can load. */
export async function openDocumentWindow(first: FirstWindow, document: DocumentWindow): Promise<void> {
  const body = await readFile(document.path);
  const { session } = await openOver(first, document);
  const file = new URL(encodeURIComponent(basename(document.path)), ORIGIN);
  const page = Buffer.from(`<!doctype html>
    <style>* { display: block; width: 100%; height: 100%; margin: 0; border: 0 } head { display: none }</style>
    <iframe src="${file.pathname}"></iframe>`);
  await Promise.all([
    answerRequests(session, ({ pathname, origin }) => {
      if (origin !== ORIGIN) return false;
      if (pathname === file.pathname) return { status: 200, contentType: 'application/pdf', body };
      return pathname === '/' && { status: 200, contentType: 'text/html', body: page, policy: POLICY };
    }),
    keepFrame(session, { address: `${ORIGIN}/`, title: document.title, titleStays: true }),
  ]);
  await session.send('Page.navigate', { url: `${ORIGIN}/` });
}

/** The path is never part of a command line that a shell reads. */
export async function openWithSystem(path: string): Promise<void> {
  if (process.platform === 'win32') {
    await askWindows(OPEN, { path });
    return;
  }
  const opener = spawn('xdg-open', [path], { stdio: 'ignore', detached: true });
  opener.unref();
  const [code] = await once(opener, 'exit').catch(() => []);
  if (code !== 0) throw new Error('系统没有打开此文件的程序');
}
