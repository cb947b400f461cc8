import { DISK_FULL } from '../contract/phrases.ts';

/** No room on the disk, or none left of the user's share of it. */
const FULL = ['ENOSPC', 'EDQUOT'];
/** The same in a database's own numbers, and no room for the index of its log. */
const SQLITE_FULL = 13;
const SQLITE_IOERR_SHMSIZE = 4874;

/** What a failure says, whatever was thrown. A full disk says what the seller can do about it. */
export function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return isDiskFull(error) ? DISK_FULL : error.message;
}

/** The same with the way there, for a log. */
export function traceOf(error: unknown): string {
  return (error instanceof Error && error.stack) || messageOf(error);
}

export function isDiskFull(error: unknown): boolean {
  const { code, errcode } = Object(error);
  return FULL.includes(code) || errcode === SQLITE_FULL || errcode === SQLITE_IOERR_SHMSIZE;
}
