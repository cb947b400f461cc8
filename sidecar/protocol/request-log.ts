import { statSync, writeSync } from 'node:fs';
import { HIDDEN, maskSecrets } from '../../contract/mask-secrets.ts';
import { openLog } from '../../platform/log-file.ts';
import type { Request } from './requests.ts';

const LONGEST_TEXT = 200;
/** The pages poll: that alone writes some megabytes a day. */
const LARGEST_LOG = 64 * 1024 * 1024;

export interface RequestLog {
  /** `ok` is the answer's `ok`, or null when there was no answer. `rule` is the `do` of the rule that was used. */
  add(request: Request, ok: boolean | null, rule?: string): void;
  /** Writes all entries that were added since the last time, in one go. */
  flush(): void;
}

/** While the log can't be written, for example because another program has it open, its entries are lost. */
export function requestLog(file: string): RequestLog {
  let log: number | undefined;
  let entries: Parameters<RequestLog['add']>[] = [];
  return {
    add: (...entry) => void entries.push(entry),
    flush() {
      if (entries.length === 0) return;
      const at = new Date().toISOString();
      const lines = entries.map(([{ request_id, type, payload }, ok, rule]) => {
        const { action, operation } = payload;
        const entry = { at, request_id, type, action, operation, ok, do: rule, payload: loggable(payload) };
        return `${JSON.stringify(entry)}\n`;
      });
      entries = [];
      try {
        log ??= openLimited(file);
        writeSync(log, lines.join(''));
      } catch (error) {
        console.error(`${file} can't be written:`, error);
      }
    },
  };
}

/** A log that has grown too large starts empty. */
function openLimited(file: string): number {
  const { size = 0 } = statSync(file, { throwIfNoEntry: false }) ?? {};
  return openLog(file, size > LARGEST_LOG ? 'w' : 'a');
}

/** The value without secrets, and with long texts cut. */
function loggable(value: unknown, key = ''): unknown {
  if (value && key && namesSecret(key)) return HIDDEN;
  if (typeof value === 'string') {
    return maskSecrets(value.length > LONGEST_TEXT ? `${value.slice(0, LONGEST_TEXT)}…` : value);
  }
  if (Array.isArray(value)) return value.map(item => loggable(item, key));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, loggable(field, name)]));
}

function namesSecret(key: string): boolean {
  const entry = `"${key}":"?"`;
  return maskSecrets(entry) !== entry;
}
