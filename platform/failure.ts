import { DISK_FULL } from '../contract/recognized-messages.ts';

/** The disk is full, or the user's quota is used up. */
const FULL = ['ENOSPC', 'EDQUOT'];
/** SQLite's codes for a full disk. The second one means that there is no space for its log index. */
const SQLITE_FULL = 13;
const SQLITE_IOERR_SHMSIZE = 4874;

/** The message of an error, or of any other thrown value. For a full disk, it says what the seller can do. */
export function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return isDiskFull(error) ? DISK_FULL : error.message;
}

/** The same with the stack and the causes, for logs. */
export function traceOf(error: unknown): string {
  if (!(error instanceof Error)) return messageOf(error);
  const trace = error.stack || messageOf(error);
  return error.cause === undefined ? trace : `${trace}\n${traceOf(error.cause)}`;
}

export function isDiskFull(error: unknown): boolean {
  const { code, errcode } = Object(error);
  return FULL.includes(code) || errcode === SQLITE_FULL || errcode === SQLITE_IOERR_SHMSIZE;
}
