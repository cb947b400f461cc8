import assert from 'node:assert/strict';
import { test } from 'node:test';
import { message } from 'antd';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { typeInto } from '../kit/test-typing.ts';
import { PublishDate } from './publish-date.tsx';

test('the field shows the date that is stored, whatever was typed', async t => {
  const refusal = t.mock.method(message, 'error', () => {});
  const root = createRoot(document.getElementById('root') as HTMLElement);
  let stored = '';
  function Host() {
    const [date, setDate] = useState('2027-01-05');
    stored = date;
    return <PublishDate date={date} editable send={setDate} />;
  }
  await act(async () => root.render(<Host />));
  const field = () => document.querySelector('input') as HTMLInputElement;

  const cases: [typed: string, kept: string][] = [
    ['2027/3/5', '2027-03-05'],
    ['2027-02-30', '2027-03-05'],
    ['2027年4月1日', '2027-04-01'],
    ['2027-03', '2027-04-01'],
    ['2027-05-06', '2027-05-06'],
    ['', ''],
  ];
  for (const [typed, kept] of cases) {
    await act(async () => field().focus());
    await typeInto(field(), typed);
    await act(async () => field().blur());
    assert.deepEqual([stored, field().value], [kept, kept], typed);
  }
  assert.equal(refusal.mock.callCount(), 2);
  await act(async () => root.unmount());
});
