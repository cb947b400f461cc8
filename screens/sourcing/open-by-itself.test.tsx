/*
 * Checks when a waiting offer opens by itself, with the real offer state, a small page and a host
 * that answers from memory. The test is one sequence in which each step starts from what the step
 * before has left open.
 */
import assert from 'node:assert/strict';
import { after, mock, test } from 'node:test';
import { Input } from 'antd';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { typeInto } from '../kit/test-typing.ts';
import { useTypedText } from '../kit/typed-text.ts';
import { useOpenings } from './open-by-itself.ts';
import { createOpenOffer } from './open-offer.ts';

// Only the interval is mocked, so the look for closed dialogs is moved by hand while promises and
// `setImmediate` run as usual.
mock.timers.enable({ apis: ['setInterval'] });
const invoke = async (type: string, { record_id, id }: Record<string, string>) => {
  if (type === 'sourcing1688.preview') return { record_id, skus: [] };
  // `skus` has to be there even when empty, because a record without it is treated as failed.
  return type === 'sourcing1688.record_get'
    ? { id, status: 'queued', payload: { record_id: id, skus: [] } }
    : {};
};
Object.assign(window, { listingApp: { invoke } });

const offer = createOpenOffer(() => {});
let openRecord: (id: string) => Promise<void>;
let announce: (id: string) => void;

function Page() {
  const [awaited, setAwaited] = useState('');
  announce = setAwaited;
  ({ openRecord } = useOpenings(offer, awaited));
  return <Input {...useTypedText({ value: '2', send() {} })} />;
}

const root = createRoot(document.getElementById('root') as HTMLElement);
after(() => act(async () => root.unmount()));
const opened = () => offer.state().preview?.record_id;
const when = (step: () => unknown) =>
  act(async () => {
    await step();
    // Lets the 500 ms look happen once. The immediate then gives the reads it started time to end
    // within `act`.
    mock.timers.tick(500);
    await new Promise<void>(done => setImmediate(done));
  });

test('a new offer waits until the seller has closed another one, or has typed to the end, and opens once', async () => {
  await act(async () => root.render(<Page />));
  await when(() => openRecord('queued'));
  await when(() => announce('first'));
  assert.equal(opened(), 'queued');
  await when(() => offer.close());
  assert.equal(opened(), 'first');
  // The page learns only later that nobody waits any more.
  await when(() => offer.skip());
  // 'first' is still announced here, but it was already shown once and so doesn't open again.
  assert.equal(opened(), undefined);

  const field = document.querySelector('input') as HTMLInputElement;
  await when(() => field.focus());
  await typeInto(field, '2.5');
  await when(() => announce('second'));
  assert.equal(opened(), undefined);
  await when(() => field.blur());
  assert.equal(opened(), 'second');
});
