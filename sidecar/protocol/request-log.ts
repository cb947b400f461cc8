import { statSync, writeSync } from 'node:fs';
import { HIDDEN, maskSecrets } from '../../contract/mask.ts';
import { openLog } from '../../platform/log-file.ts';
import type { Request } from './requests.ts';

const LONGEST_TEXT = 200;
/** The pages' polls alone fill some megabytes a day. */
const LARGEST_LOG = 64 * 1024 * 1024;

export interface RequestLog {
  /** `ok` is what the request was answered, or null when it got no answer. */
  add(request: Request, ok: boolean | null, word?: string): void;
  /** Writes what has gathered since the last time, in one piece. */
  flush(): void;
}

/** Opens the log, or begins it anew when it has grown too large. */
export function requestLog(file: string): RequestLog {
  const { size = 0 } = statSync(file, { throwIfNoEntry: false }) ?? {};
  const log = openLog(file, size > LARGEST_LOG ? 'w' : 'a');
  let settled: Parameters<RequestLog['add']>[] = [];
  return {
    add: (...entry) => void settled.push(entry),
    flush() {
      if (settled.length === 0) return;
      const at = new Date().toISOString();
      const lines = settled.map(([{ request_id, type, payload }, ok, word]) => {
        const { action, operation } = payload;
        const entry = { at, request_id, type, action, operation, ok, do: word, payload: shown(payload) };
        return `${JSON.stringify(entry)}\n`;
      });
      settled = [];
      try {
        writeSync(log, lines.join(''));
      } catch (error) {
        console.error(`${file} can't be written:`, error);
      }
    },
  };
}

/** A value as the log may hold it: without secrets, and with long texts cut. */
function shown(value: unknown, key = ''): unknown {
  if (value && key && namesSecret(key)) return HIDDEN;
  if (typeof value === 'string') {
    return maskSecrets(value.length > LONGEST_TEXT ? `${value.slice(0, LONGEST_TEXT)}…` : value);
  }
  if (Array.isArray(value)) return value.map(item => shown(item, key));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, shown(field, name)]));
}

function namesSecret(key: string): boolean {
  const entry = `"${key}":"?"`;
  return maskSecrets(entry) !== entry;
}
