import { appendFileSync, chmodSync, mkdirSync, openSync } from 'node:fs';
import { dirname } from 'node:path';

/** Logs tell much about a seller's business: they belong to the one who runs the program. */
const OWNER_ONLY = 0o600;

/** Opens a log to write at its end, or to begin it anew. */
export function openLog(file: string, flags: 'a' | 'w' = 'a'): number {
  mkdirSync(dirname(file), { recursive: true });
  closeToOthers(file);
  return openSync(file, flags, OWNER_ONLY);
}

/** What adds to a log, or leaves it. At once, since the process may end right after its last entry. */
export function logWriter(file: string): (text: string) => void {
  closeToOthers(file);
  return text => {
    try {
      mkdirSync(dirname(file), { recursive: true });
      appendFileSync(file, text, { mode: OWNER_ONLY });
    } catch {}
  };
}

/** A log that is there already may be open to all, as those of earlier versions are. */
function closeToOthers(file: string): void {
  try {
    chmodSync(file, OWNER_ONLY);
  } catch {}
}
