import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { askPowerShell } from '../powershell.ts';
import type { FirstWindow } from './first-window.ts';
import type { DocumentWindow } from './index.ts';
import { answerRequests } from './network-requests.ts';
import { openPopup } from './popup-window.ts';
import { guardWindow } from './window-guard.ts';

/** Not the main page's host: the browser would use the same zoom for both. */
const ORIGIN = 'https://vendara-document';

const OPEN = `
$start = New-Object Diagnostics.ProcessStartInfo -Property @{ FileName = $data.path; UseShellExecute = $true }
[void][Diagnostics.Process]::Start($start)
`;

/** The page may only load its document. */
const POLICY = "default-src 'none'; style-src 'unsafe-inline'; frame-src 'self'";

/** Shows the document inside a page of our own. So the title stays, and the window can load nothing else. */
export async function openDocumentWindow(first: FirstWindow, document: DocumentWindow): Promise<void> {
  const body = await readFile(document.path);
  const { session } = await openPopup(first, document);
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
    guardWindow(session, { address: `${ORIGIN}/`, title: document.title, titleStays: true }),
  ]);
  await session.send('Page.navigate', { url: `${ORIGIN}/` });
}

/** No shell reads the path, so it can't contain a command. */
export async function openWithSystem(path: string): Promise<void> {
  if (process.platform === 'win32') {
    await askPowerShell(OPEN, { path });
    return;
  }
  const opener = spawn('xdg-open', [path], { stdio: 'ignore', detached: true });
  opener.unref();
  const [code] = await once(opener, 'exit').catch(() => []);
  if (code !== 0) throw new Error('这台电脑没有能打开这个文件的程序');
}
