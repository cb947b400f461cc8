/*
 * Types a series of texts into a mounted DateField and checks, after each blur, the stored value
 * and the text left in the field. The cases of a series build on each other, because a refused
 * text leaves the earlier value stored.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { message } from 'antd';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { DateField } from './date-field.tsx';
import { typeInto } from './test-typing.ts';

test('a date is stored in one form, and a text that is no date stays to be corrected', async t => {
  const refusal = t.mock.method(message, 'error', () => {});
  const root = createRoot(document.getElementById('root') as HTMLElement);
  let stored = '';
  function Host({ withTime }: { withTime: boolean }) {
    const [date, setDate] = useState('');
    stored = date;
    return <DateField label="日期" withTime={withTime} value={date} change={setDate} />;
  }
  const field = () => document.querySelector('input') as HTMLInputElement;

  // 2027-02-30 is refused, for example, so 2027-03-05 from the case before it stays stored. A text
  // with a time is refused here, and one without a time is refused in `times`.
  const days: [typed: string, kept: string][] = [
    ['2027/3/5', '2027-03-05'],
    ['2027-02-30', '2027-03-05'],
    ['2027年4月1日', '2027-04-01'],
    ['2027-03', '2027-04-01'],
    ['2027-05-06 09:00', '2027-04-01'],
    ['', ''],
  ];
  const times: typeof days = [
    ['2027/3/5 9:05', '2027-03-05T09:05'],
    ['2027-03-05 24:00', '2027-03-05T09:05'],
    ['2027-03-06', '2027-03-05T09:05'],
    ['2027-03-06T23：59', '2027-03-06T23:59'],
  ];
  for (const cases of [days, times]) {
    const withTime = cases === times;
    // The new key makes React mount a fresh Host, so the second series begins with an empty date.
    await act(async () => root.render(<Host key={String(withTime)} withTime={withTime} />));
    for (const [typed, kept] of cases) {
      await act(async () => field().focus());
      await typeInto(field(), typed);
      await act(async () => field().blur());
      const isRefused = field().getAttribute('aria-invalid') === 'true';
      // A refused text must stand as it was typed, while an accepted one is rewritten in the
      // stored form, with a space for the T.
      assert.deepEqual([stored, field().value], [kept, isRefused ? typed : kept.replace('T', ' ')], typed);
    }
  }
  // Three refusals come from `days` and two from `times`.
  assert.equal(refusal.mock.callCount(), 5);
  await act(async () => root.unmount());
});
