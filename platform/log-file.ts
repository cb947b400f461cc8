import { appendFileSync, chmodSync, mkdirSync, openSync } from 'node:fs';
import { dirname } from 'node:path';

/** Logs contain much about a seller's business. So only the user who runs the program can read them. */
const OWNER_ONLY = 0o600;

/** Opens a log to add to it (`a`), or to start an empty one (`w`). */
export function openLog(file: string, flags: 'a' | 'w' = 'a'): number {
  mkdirSync(dirname(file), { recursive: true });
  closeToOthers(file);
  return openSync(file, flags, OWNER_ONLY);
}

/**
 * Returns a function that adds text to a log. It writes at once, because the process may end after any entry. When it
 * can't write, the text is lost without an error.
 */
export function logWriter(file: string): (text: string) => void {
  closeToOthers(file);
  return text => {
    try {
      mkdirSync(dirname(file), { recursive: true });
      appendFileSync(file, text, { mode: OWNER_ONLY });
    } catch {}
  };
}

/** All users can read the logs of earlier versions. This changes it. */
function closeToOthers(file: string): void {
  try {
    chmodSync(file, OWNER_ONLY);
  } catch {}
}
