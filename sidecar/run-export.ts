import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { localDay } from '../contract/days.ts';
import { maskSecrets } from '../contract/mask-secrets.ts';
import { RUN_RECORD_DETAIL_FIELDS, type RunRecord } from '../contract/runs.ts';
import { isDiskFull } from '../platform/failure.ts';
import { replaceFile, reserveName } from '../platform/files.ts';
import { now } from './clock.ts';
import { refuse } from './refusal.ts';
import type { Sidecar } from './sidecar.ts';

/** It tells a spreadsheet that the file is UTF-8. */
const BYTE_ORDER_MARK = '\uFEFF';
/** A spreadsheet would run such a text as a formula, and a formula can start programs. */
const FORMULA = /^\s*[=+\-@＝＋－＠]/;
/** A spreadsheet would round such a number, or remove its leading zeros. */
const LONG_NUMBER = /^(?:0\d+|\d{12,})$/;

/** Writes the runs as a CSV file and returns its path. */
export async function writeRunsFile(runs: RunRecord[], sidecar: Sidecar): Promise<string> {
  const titles = RUN_RECORD_DETAIL_FIELDS.map(([, title]) => title);
  const rows = runs.map(run => {
    const shown = { ...run, created_at: localTime(run.created_at), updated_at: localTime(run.updated_at) };
    return RUN_RECORD_DETAIL_FIELDS.map(([field]) => cellText(shown[field]));
  });
  const table = [titles, ...rows].map(cells => `${cells.map(quoted).join(',')}\r\n`).join('');

  const stem = join(sidecar.root, 'runtime/exports', `运行记录-${localDay(now(sidecar))}`);
  return writeNewFile(stem, BYTE_ORDER_MARK + table).catch(error => {
    if (isDiskFull(error)) throw error;
    throw refuse('磁盘不能写入，记录没有导出', 'unwritable');
  });
}

function localTime(iso: string): string {
  const time = new Date(iso);
  return `${localDay(time)} ${time.toTimeString().slice(0, 8)}`;
}

function cellText(value: string | boolean = ''): string {
  if (typeof value === 'boolean') return value ? '是' : '否';
  if (LONG_NUMBER.test(value)) return `\t${value}`;
  const text = maskSecrets(value);
  return FORMULA.test(text) ? `'${text}` : text;
}

function quoted(text: string): string {
  return `"${text.replaceAll('"', '""')}"`;
}

/** Earlier files of the day stay as they are: the seller may have one open. */
async function writeNewFile(stem: string, content: string): Promise<string> {
  await mkdir(dirname(stem), { recursive: true });
  const path = await reserveName(stem, '.csv');
  try {
    await replaceFile(path, content);
    return path;
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}
