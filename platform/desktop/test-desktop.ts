import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import { type Desktop, type MainWindow, type MainWindowOptions, openDesktop } from './index.ts';

/** A desktop with its own browser profile. Both are removed after the tests of the file. */
export function testDesktop(address?: string): Desktop {
  const profile = mkdtempSync(join(tmpdir(), 'vendara-'));
  const desktop = openDesktop({ profile, title: 'Vendara', background: '#060f1d', address });
  after(async () => {
    await desktop.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  return desktop;
}

/** Opens the main window with a small page and waits until it is loaded. `window.host` is the bridge. */
export async function testWindow(
  desktop: Desktop,
  options: Partial<MainWindowOptions> = {},
): Promise<MainWindow> {
  const html = Buffer.from('<!doctype html><title>Page</title><body>');
  const window = await desktop.openMainWindow({
    title: 'Vendara',
    width: 1000,
    height: 700,
    minWidth: 800,
    minHeight: 500,
    background: '#060f1d',
    serve: async () => ({ status: 200, contentType: 'text/html', body: html }),
    bridge: 'host => { window.host = host; }',
    bridgeSettings: {},
    onCommand: async message => message,
    ...options,
  });
  await new Promise<void>(resolve => window.on('loaded', resolve));
  return window;
}
