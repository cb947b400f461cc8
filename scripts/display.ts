import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { installSystemPackages } from './system-packages.ts';

/**
 * Sees to it that a window can open: on the machine's own display, else on a virtual one that lasts as long as this
 * process. Answers whether it is a virtual one, where nobody sees the window.
 */
export async function openDisplay(): Promise<boolean> {
  const virtual = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
  installSystemPackages({ virtualDisplay: virtual });
  if (!virtual) return false;

  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  process.env.DISPLAY = `:${await firstLine(server)}`;
  // Without a window manager no window ever gets the focus.
  const manager = spawn('openbox', { stdio: 'ignore' });
  for (const child of [server, manager]) {
    child.unref();
    process.once('exit', () => child.kill());
  }
  return true;
}

async function firstLine(server: ChildProcess): Promise<string> {
  const numbers = server.stdio[3];
  if (!numbers) throw new Error('The virtual display has no way to say its number');
  const ended = once(server, 'exit').then(() => {
    throw new Error('The virtual display ended before it stood');
  });
  let line = '';
  // To the end of the line: a server that can't finish it gives up.
  while (!line.endsWith('\n')) line += (await Promise.race([once(numbers, 'data'), ended]))[0];
  numbers.destroy();
  return line.trim();
}
