import { DatePicker, Input, type InputRef, Space } from 'antd';
import dayjs from 'dayjs';
import { useRef } from 'react';
import { isValidPublishDate } from '../../contract/readiness/index.ts';
import { useTypedText } from './typed-text.ts';
import './styles/date-field.css';

interface Props {
  id?: string;
  label: string;
  placeholder?: string;
  autoFocus?: boolean;
  disabled?: boolean;
  /** With the time of day as well. */
  withTime?: boolean;
  /** The calendar begins with the last minute of a day, so that the chosen day still counts. */
  isEnd?: boolean;
  /** YYYY-MM-DD, or YYYY-MM-DDTHH:mm; empty for none. */
  value: string;
  change(value: string): void;
  /** The first and the last day that the calendar offers. */
  earliest?: string;
  latest?: string;
}

/** A day, typed or chosen from a calendar. */
export function DateField({
  label,
  disabled,
  withTime = false,
  isEnd = false,
  value,
  change,
  earliest,
  latest,
  ...field
}: Props) {
  const input = useRef<InputRef>(null);
  const typed = useTypedText({
    value: value.replace('T', ' '),
    send(text) {
      const read = readTyped(text, withTime);
      if (read === null) throw new Error(`日期“${text.trim()}”有误，请写成${example(withTime)}这样`);
      change(read);
    },
  });

  const leaveCalendar = () => {
    const focused = document.activeElement;
    // When the seller has gone on to another field, the focus stays there.
    if (focused === document.body || focused?.closest('.ant-picker, .ant-picker-dropdown'))
      input.current?.focus();
  };
  return (
    <Space.Compact className="date-field">
      <Input {...field} {...typed} ref={input} aria-label={label} autoComplete="off" disabled={disabled} />
      <DatePicker
        aria-label="从日历选择"
        placeholder=""
        placement="bottomRight"
        // A dialog takes the focus away from everything outside it.
        getPopupContainer={field => field.closest<HTMLElement>('[role=dialog]') ?? document.body}
        tabIndex={-1}
        inputReadOnly
        allowClear={false}
        disabled={disabled}
        format={withTime ? 'YYYY-MM-DDTHH:mm' : 'YYYY-MM-DD'}
        showTime={withTime && isEnd ? { defaultOpenValue: dayjs(earliest).endOf('day') } : withTime}
        showNow={!withTime}
        minDate={earliest ? dayjs(earliest) : undefined}
        maxDate={latest ? dayjs(latest).endOf('day') : undefined}
        value={isValidPublishDate(value.slice(0, 10)) ? dayjs(value) : null}
        onCalendarChange={(_, chosen) => {
          // It also takes the place of a text that was refused.
          typed.onChange({ target: { value: String(chosen) } });
          typed.onBlur();
        }}
        onOpenChange={open => open || leaveCalendar()}
      />
    </Space.Compact>
  );
}

function example(withTime: boolean): string {
  return withTime ? '2027-01-05 09:00' : '2027-01-05';
}

const TYPED = /^(\d{4})[-/年](\d\d?)[-/月](\d\d?)日?(?:[ T]+([01]?\d|2[0-3])[:：]([0-5]\d))?$/;

/** Reads a day in any of the forms that spreadsheets use; null when it can't be read. */
function readTyped(text: string, withTime: boolean): string | null {
  if (text.trim() === '') return '';
  const [, year, month = '', day = '', hour, minute] = TYPED.exec(text.trim()) ?? [];
  const date = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  if (!isValidPublishDate(date) || withTime !== (hour !== undefined)) return null;
  return hour === undefined ? date : `${date}T${hour.padStart(2, '0')}:${minute}`;
}
