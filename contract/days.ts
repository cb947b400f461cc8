/** The day of a time where the seller is: YYYY-MM-DD. */
export function localDay(time: Date): string {
  const numbers = [time.getFullYear(), time.getMonth() + 1, time.getDate()];
  return numbers.map(number => String(number).padStart(2, '0')).join('-');
}
