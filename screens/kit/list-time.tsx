import dayjs from 'dayjs';
import { shortTime } from './short-time.ts';

export function wholeTime(time: string): string {
  return dayjs(time).format('YYYY年M月D日 HH:mm:ss');
}

/** A short time for lists. The tooltip shows the whole time. */
export function ListTime({ time }: { time: string }) {
  return (
    <time dateTime={time} title={wholeTime(time)}>
      {shortTime(time)}
    </time>
  );
}
