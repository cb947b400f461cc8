/*
 * Draws the filter form above the run records. The texts live with the caller: each edit goes out
 * through `change` and comes back as `filter`, and nothing is read until the form is submitted, by
 * the button or by Enter. A running read only turns the search icon into a spinner, while `busy`
 * blocks the reset.
 */
import { LoadingOutlined, SearchOutlined } from '@ant-design/icons';
import { Input, Select } from 'antd';
import type { FormEvent } from 'react';
import {
  RUN_CANCELLED,
  RUN_FAILED,
  RUN_PUBLISHED,
  RUN_UNCONFIRMED,
  RUN_UNDERWAY,
} from '../../contract/runs.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { DateField } from '../kit/date-field.tsx';
import { forgetTyping, isTypingTaken } from '../kit/unsaved-texts.ts';
import type { RunRecordFilter } from './run-records.ts';

/**
 * Options without a label show their value, so these constants are also what the seller reads.
 */
const STATUSES = [RUN_PUBLISHED, RUN_FAILED, RUN_UNCONFIRMED, RUN_CANCELLED, RUN_UNDERWAY].map(value => ({
  value,
}));

interface Props {
  filter: RunRecordFilter;
  change(filter: RunRecordFilter): void;
  reading: boolean;
  busy: boolean;
  load(filter: RunRecordFilter): unknown;
  reset(): void;
}

/** The filter is used only after the seller has pressed the search button. */
export function RunFilters({ filter, change, reading, busy, load, reset }: Props) {
  // Absent fields become empty texts, which keeps the inputs controlled. The status goes back to
  // undefined for `Select`, which would otherwise show an empty choice instead of its placeholder.
  const { store = '', product_code = '', status = '', date_from = '', date_to = '' } = filter;
  // Passes on the whole filter with one part replaced, so the other fields keep what was entered.
  const edit = (part: RunRecordFilter) => change({ ...filter, ...part });

  const submit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Nothing is sent while `isTypingTaken` says no. Spaces are cut only here, so " ST01 " is
    // searched as "ST01" while the field keeps what was typed. The filter is a new object on each
    // press; `load` in `createRunRecords` compares by identity and so treats even an unchanged
    // filter as a search.
    if (isTypingTaken()) void load({ ...filter, store: store.trim(), product_code: product_code.trim() });
  };

  return (
    <form className="controls run-filters" onSubmit={submit}>
      <Input
        aria-label="筛选店铺"
        placeholder="店铺，如 ST01"
        allowClear
        value={store}
        onChange={event => edit({ store: event.target.value })}
      />
      <Input
        aria-label="筛选商品编码"
        placeholder="商品编码"
        allowClear
        value={product_code}
        onChange={event => edit({ product_code: event.target.value })}
      />
      <Select
        aria-label="筛选状态"
        placeholder="状态"
        allowClear
        options={STATUSES}
        value={status || undefined}
        onChange={(text = '') => edit({ status: text })}
      />
      <DateField
        label="开始日期"
        placeholder="开始日期"
        value={date_from}
        latest={date_to}
        change={date => edit({ date_from: date })}
      />
      <DateField
        label="结束日期"
        placeholder="结束日期"
        value={date_to}
        earliest={date_from}
        change={date => edit({ date_to: date })}
      />
      {/* While a search runs, the next one can be started: it takes the place of the first. */}
      <ActionButton
        htmlType="submit"
        icon={reading ? <LoadingOutlined /> : <SearchOutlined />}
        aria-busy={reading}
      >
        查询
      </ActionButton>
      <ActionButton
        disabled={busy}
        disabledReason="正在处理，请稍候"
        // Without this, the press would take the focus from a date field, and a wrong date would be refused.
        onMouseDown={event => forgetTyping(event.currentTarget.closest('form'))}
        onClick={reset}
      >
        重置筛选
      </ActionButton>
    </form>
  );
}
