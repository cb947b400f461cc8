/*
 * Checks that onDemand and RegionErrorBoundary together recover from code that could not be
 * loaded. The boundary catches the failure and shows its error region, and each later attempt has
 * to call the loader again.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act, type ReactNode, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { onDemand } from './on-demand.ts';

Object.assign(window, { listingApp: { invoke: async () => ({}) } });
const container = document.getElementById('root') as HTMLElement;
// React repeats every caught failure on the console.
const root = createRoot(container, { onCaughtError: () => {} });
after(() => act(async () => root.unmount()));

const show = (name: string, page: ReactNode) =>
  act(async () =>
    root.render(
      <Suspense>
        <RegionErrorBoundary region={name} resetKey={name}>
          {page}
        </RegionErrorBoundary>
      </Suspense>,
    ),
  );

test('a page whose code did not come is loaded anew when it is tried again, or opened again', async () => {
  // The two ways to try again: the button in the error region, or a visit to another page, which
  // changes the boundary's `resetKey` and back.
  const ways: ((page: ReactNode) => Promise<void>)[] = [
    () => act(async () => container.querySelector('button')?.click()),
    async page => {
      await show('home', '首页');
      await show('tasks', page);
    },
  ];
  for (const again of ways) {
    // Stands for the connection: the loader fails until this is true.
    let served = false;
    const Page = onDemand(async () => {
      if (!served) throw new TypeError('Failed to fetch dynamically imported module');
      return () => '上架任务';
    });
    await show('tasks', <Page />);
    assert.ok(container.querySelector('.region-error'));
    await again(<Page />);
    // The second attempt fails as well, so the success below needs a third call of the loader.
    assert.ok(container.querySelector('.region-error'));
    served = true;
    await again(<Page />);
    assert.equal(container.textContent, '上架任务');
  }
});
