import { trimmed } from './readiness/draft-parts.ts';

/** The day of a time where the seller is: YYYY-MM-DD. */
export function localDay(time: Date): string {
  const numbers = [time.getFullYear(), time.getMonth() + 1, time.getDate()];
  return numbers.map(number => String(number).padStart(2, '0')).join('-');
}

export function isValidPublishDate(value: unknown): boolean {
  const day = trimmed(value);
  if (!/^\d{4}-\d\d-\d\d$/.test(day) || day.startsWith('0000')) return false;
  const midnight = new Date(`${day}T00:00:00Z`);
  // `Date` takes the 30th of February for a day in March.
  return !Number.isNaN(midnight.getTime()) && midnight.toISOString().startsWith(day);
}
