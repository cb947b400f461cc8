import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';

/**
 * Kills this process on the way. `awaited` are steps on files or towards a service, each by a part of its name. When the process
 * has taken all but the last of them, in this order, it is killed before that one. The returned function is told of each step
 * that isn't one on a file. Modules that work with files have to be loaded only after this call.
 */
export function killBefore(awaited: string[]): (name: string) => void {
  const steps = [...awaited];
  function step(name: string): void {
    const [next] = steps;
    if (next === undefined || !name.replaceAll('\\', '/').includes(next)) return;
    steps.shift();
    if (steps.length === 0) process.kill(process.pid, 'SIGKILL');
  }
  const { open, rename } = fs;
  fs.open = async (path, flags, ...more) => {
    if (flags === 'r+') step(String(path));
    return open(path, flags, ...more);
  };
  fs.rename = async (from, to) => {
    step(String(to));
    return rename(from, to);
  };
  syncBuiltinESMExports();
  return step;
}

/** How a process ends that has killed itself like that: its exit code and its signal. */
export const KILLED = process.platform === 'win32' ? [1, null] : [null, 'SIGKILL'];
