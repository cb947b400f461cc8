import { appendFileSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { maskSecrets } from '../contract/mask.ts';

/** Writes one entry. Never fails: nothing may stop because it could not be noted down. */
export type Log = (message: string) => void;

/** The log of a start and of everything that goes wrong after it: one line an entry, the newest last. */
export function createStartupLog(folder: string): Log {
  const file = join(folder, 'startup.log');
  return message => {
    const entry = maskSecrets(message)
      .trimEnd()
      .replace(/[\r\n]+\s*/g, ' | ');
    appendLine(file, `${new Date().toISOString()} ${entry}`);
  };
}

/** Adds a line to a log, or leaves it. At once, since the process may end right after its last entry. */
export function appendLine(file: string, line: string): void {
  try {
    mkdirSync(dirname(file), { recursive: true });
    appendFileSync(file, `${line}\n`);
  } catch {}
}
