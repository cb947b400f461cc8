/*
 * Renders the boundary around a page that throws while a shared flag is set, and reads both the
 * drawn text and the reports sent through the stubbed invoke. One mounted root carries the state
 * through the whole test, so each step starts from what the last one left.
 */
import assert from 'node:assert/strict';
import { after, mock, test } from 'node:test';
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import type { UiErrorRecord } from '../../contract/app.ts';
import { RegionErrorBoundary } from './region-boundary.tsx';

// React also prints every caught failure to the console.
const root = createRoot(document.getElementById('root') as HTMLElement, { onCaughtError: () => {} });
const show = (node: ReactNode) => act(async () => root.render(node));
after(() => show(null));

test('a failing page is reported once, can be tried again, and does not follow the user to other pages', async () => {
  const invoke = mock.fn(async (_type: string, _report: UiErrorRecord) => ({}));
  Object.assign(window, { listingApp: { invoke } });
  let broken = true;
  function Page({ name }: { name: string }) {
    if (broken) throw new Error('读取失败');
    return name;
  }
  const page = (name: string) => (
    <RegionErrorBoundary region={name} resetKey={name}>
      <Page name={name} />
    </RegionErrorBoundary>
  );
  const text = () => document.getElementById('root')?.textContent;

  await show(page('tasks'));
  assert.equal(invoke.mock.callCount(), 1);
  const report = invoke.mock.calls[0]?.arguments[1];
  assert.deepEqual([report?.region, report?.message], ['tasks', '读取失败']);
  assert.ok(report?.componentStack.includes('Page'));

  broken = false;
  // The click runs the retry, which clears the error and mounts the children under a new key.
  await act(async () => document.querySelector('button')?.click());
  assert.equal(text(), 'tasks');

  broken = true;
  await show(page('runs'));
  assert.notEqual(text(), 'runs');
  // Exactly two, because a region that failed in the very update that changed its resetKey is not
  // retried by that change.
  assert.equal(invoke.mock.callCount(), 2);
  broken = false;
  // Here the error was already held before the key changed from runs to home, so the boundary
  // retries without a click.
  await show(page('home'));
  assert.equal(text(), 'home');
});
