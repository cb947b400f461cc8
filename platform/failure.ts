import { DISK_FULL } from '../contract/phrases.ts';

/** No room on the disk, or none left of the user's share of it. */
const FULL = ['ENOSPC', 'EDQUOT'];

/** What a failure says, whatever was thrown. A full disk says what the seller can do about it. */
export function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return isDiskFull(error) ? DISK_FULL : error.message;
}

export function isDiskFull(error: unknown): boolean {
  return FULL.includes((error as NodeJS.ErrnoException).code ?? '');
}

/** The same with the way there, for a log. */
export function traceOf(error: unknown): string {
  return (error instanceof Error && error.stack) || messageOf(error);
}
