import { join } from 'node:path';
import { logWriter } from '../../platform/log-file.ts';

/** Logs one event of the cleanup or of the program's end. It never throws. */
export type Diagnose = (event: string, fields?: object) => void;

export function createCleanupDiagnostics(folder: string): Diagnose {
  const write = logWriter(join(folder, 'update-cleanup-exit-diagnostic.log'));
  return (event, fields) => {
    const entry = { timestamp: new Date().toISOString(), pid: process.pid, event, ...fields };
    write(`${JSON.stringify(entry)}\n`);
  };
}
