import { join } from 'node:path';
import { maskSecrets } from '../contract/mask-secrets.ts';
import { logWriter } from '../platform/log-file.ts';

/** Writes one entry. It never throws: no work may stop because the log can't be written. */
export type Log = (message: string) => void;

/** The log of the start and of all later errors. Each entry is one line. */
export function createStartupLog(folder: string): Log {
  const write = logWriter(join(folder, 'startup.log'));
  return message => {
    const entry = maskSecrets(message)
      .trimEnd()
      .replace(/[\r\n]+\s*/g, ' | ');
    write(`${new Date().toISOString()} ${entry}\n`);
  };
}
