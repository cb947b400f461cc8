import dayjs from 'dayjs';

/** Such as 3月7日 09:05. A number counts milliseconds since the epoch. */
export function shortTime(at: string | number): string {
  const time = dayjs(at);
  return time.isValid() ? time.format('M月D日 HH:mm') : '时间未知';
}

/** Such as 3月7日. Empty when it is no day. */
export function shortDay(day: string): string {
  const time = dayjs(day);
  return time.isValid() ? time.format('M月D日') : '';
}
