import dayjs from 'dayjs';

/** Such as 3月7日 09:05. */
export function shortTime(text: string): string {
  const time = dayjs(text);
  return time.isValid() ? time.format('M月D日 HH:mm') : '时间未知';
}
