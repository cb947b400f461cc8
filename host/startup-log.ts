import { join } from 'node:path';
import { maskSecrets } from '../contract/mask.ts';
import { logWriter } from '../platform/log-file.ts';

/** Writes one entry. Never fails: nothing may stop because it could not be noted down. */
export type Log = (message: string) => void;

/** The log of a start and of everything that goes wrong after it: one line an entry, the newest last. */
export function createStartupLog(folder: string): Log {
  const write = logWriter(join(folder, 'startup.log'));
  return message => {
    const entry = maskSecrets(message)
      .trimEnd()
      .replace(/[\r\n]+\s*/g, ' | ');
    write(`${new Date().toISOString()} ${entry}\n`);
  };
}
