import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { installWindowPackages } from './system-packages.ts';

/**
 * Prepares a display for the windows. When the machine has none, it starts a virtual one, which ends with this process.
 * Returns whether the display is virtual: then the windows are invisible.
 */
export async function openDisplay(): Promise<boolean> {
  const virtual = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
  installWindowPackages({ virtualDisplay: virtual });
  if (!virtual) return false;

  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  process.env.DISPLAY = `:${await firstLine(server)}`;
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
