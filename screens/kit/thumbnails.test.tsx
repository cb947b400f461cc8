/*
 * Renders thumbnail cells against a fake bridge whose replies the tests send by hand, so they
 * choose the order in which answers arrive. The first test follows requests and images over two
 * days. The second gives TaskThumbnail its reply directly and needs no request. Both render into
 * one root.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import type { ThumbnailReply, ThumbnailRequest } from '../../contract/tasks.ts';
import { invokeCommand } from './command.ts';
import { TaskThumbnail, type ThumbnailRow, useTaskThumbnails } from './thumbnails.tsx';

const root = createRoot(document.getElementById('root') as HTMLElement);
const show = (node: ReactNode) => act(async () => root.render(node));
after(() => show(null));

const requests: { payload: ThumbnailRequest; reply: (reply: ThumbnailReply | null) => void }[] = [];
const invoke = (_type: string, payload: ThumbnailRequest) =>
  new Promise(reply => requests.push({ payload, reply }));
Object.assign(window, { listingApp: { invoke } });

/**
 * Rows b and c share a plan, so they share one key and one request. The empty row has no record_id
 * and is never asked for.
 */
const rows: ThumbnailRow[] = [
  { record_id: 'a', items: [{ task_key: 'a:1' }] },
  { record_id: 'b', plan_id: 'p' },
  { record_id: 'c', plan_id: 'p' },
  {},
];

function Rows({ scope }: { scope: string }) {
  const thumbnail = useTaskThumbnails(rows, invokeCommand, scope);
  return rows.map((row, index) => <TaskThumbnail key={String(index)} image={thumbnail(row)} />);
}
const images = () => [...document.querySelectorAll('img')].map(image => image.getAttribute('src'));

test('each product is asked for once a day, and a late answer for another day shows nowhere', async () => {
  await show(<Rows scope="2026-03-01:single" />);
  assert.deepEqual(
    requests.map(({ payload }) => payload),
    [
      { record_id: 'a', task_key: 'a:1', publish_date: '2026-03-01' },
      { record_id: 'b', task_key: '', publish_date: '2026-03-01', plan_id: 'p' },
    ],
  );
  // Emptying the list lets the check below show that a reply causes no new request, and makes
  // requests[0] the first one of the second day.
  const [first, second] = requests.splice(0);
  await act(async () => second?.reply({ state: 'ready', path: 'C:\\图\\1.png' }));
  assert.deepEqual(images(), Array(2).fill('/local-image/C%3A%5C%E5%9B%BE%5C1.png'));
  assert.equal(requests.length, 0);

  await show(<Rows scope="2026-03-02:single" />);
  assert.deepEqual(images(), []);
  // This reply belongs to the first day's set of asked keys, which the new scope has replaced, so
  // it is dropped.
  await act(async () => first?.reply({ state: 'ready', path: '/old.png' }));
  assert.deepEqual(images(), []);
  await act(async () => requests[0]?.reply({ state: 'ready', path: '/new.png' }));
  assert.deepEqual(images(), ['/local-image//new.png']);
});

test('an image that does not load gives way to the empty cell', async () => {
  await show(<TaskThumbnail image={{ state: 'ready', path: '/gone.png' }} />);
  await act(async () => document.querySelector('img')?.dispatchEvent(new Event('error')));
  assert.ok(document.querySelector('.task-thumbnail-empty'));
  // Another path is another key, so a fresh Thumbnail mounts and the earlier failure doesn't
  // stick.
  await show(<TaskThumbnail image={{ state: 'ready', path: '/there.png' }} />);
  assert.deepEqual(images(), ['/local-image//there.png']);
});
