import dayjs from 'dayjs';
import { shortTime } from '../kit/short-time.ts';

export function wholeTime(time: string): string {
  return dayjs(time).format('YYYY年M月D日 HH:mm:ss');
}

/** A time as short as a list needs it; the whole of it while the pointer rests there. */
export function RunTime({ time }: { time: string }) {
  return (
    <time dateTime={time} title={wholeTime(time)}>
      {shortTime(time)}
    </time>
  );
}
