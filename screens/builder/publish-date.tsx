import { DatePicker, Input, Space } from 'antd';
import dayjs from 'dayjs';
import { isValidPublishDate } from '../../contract/readiness/index.ts';
import { useTypedText } from '../kit/typed-text.ts';
import './publish-date.css';

interface Props {
  date: string | undefined;
  editable: boolean;
  send(date: string): void;
}

/** The day on which a product is published, typed or chosen. A picker's own field keeps texts that it can't read. */
export function PublishDate({ date = '', editable, send }: Props) {
  const typed = useTypedText({ value: date, send: text => send(typedDate(text.trim())) });
  return (
    <Space.Compact className="publish-date">
      <Input
        {...typed}
        id="builder-date"
        aria-label="发布日期"
        placeholder="如：2027-01-05"
        autoComplete="off"
        disabled={!editable}
      />
      <DatePicker
        aria-label="从日历选择"
        placeholder=""
        placement="bottomRight"
        tabIndex={-1}
        inputReadOnly
        allowClear={false}
        disabled={!editable}
        value={isValidPublishDate(date) ? dayjs(date) : null}
        onChange={day => send(day?.format('YYYY-MM-DD') ?? '')}
      />
    </Space.Compact>
  );
}

/** A day in one of the ways in which spreadsheets write it. */
function typedDate(text: string): string {
  if (text === '') return '';
  const [, year, month = '', day = ''] = /^(\d{4})[-/年](\d\d?)[-/月](\d\d?)日?$/.exec(text) ?? [];
  const date = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  if (!isValidPublishDate(date)) throw new Error(`日期“${text}”有误，请写成2027-01-05这样`);
  return date;
}
