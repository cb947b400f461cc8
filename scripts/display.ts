import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { installWindowPackages } from './system-packages.ts';

/**
 * Prepares the seller's own display for the window. When the machine has none, it opens a virtual one. Returns whether it has:
 * then the window is invisible.
 */
export async function findDisplay(): Promise<boolean> {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (!DISPLAY && !WAYLAND_DISPLAY) return openDisplay();
  installWindowPackages({ virtualDisplay: false });
  return false;
}

/**
 * Opens a virtual display, which ends with this process. A page gets hardly any frames while another window lies over its own,
 * so tests and figures need a display that nobody else uses. Only Linux has them; elsewhere, it returns false.
 */
export async function openDisplay(): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  installWindowPackages({ virtualDisplay: true });
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  process.env.DISPLAY = `:${await firstLine(server)}`;
  // Else the browser prefers the Wayland display of whoever is logged in.
  process.env.XDG_SESSION_TYPE = 'x11';
  delete process.env.WAYLAND_DISPLAY;
  // Without a window manager, no window can get the focus.
  const manager = spawn('openbox', { stdio: 'ignore' });
  for (const child of [server, manager]) {
    child.unref();
    process.once('exit', () => child.kill());
  }
  return true;
}

async function firstLine(server: ChildProcess): Promise<string> {
  const numbers = server.stdio[3];
  if (!numbers) throw new Error('The virtual display has no pipe for its number');
  const ended = once(server, 'exit').then(() => {
    throw new Error('The virtual display ended during its start');
  });
  let line = '';
  // Read the whole line: the server ends when it can't finish writing it.
  while (!line.endsWith('\n')) line += (await Promise.race([once(numbers, 'data'), ended]))[0];
  numbers.destroy();
  return line.trim();
}
