/*
 * Runs the real `ThemeProvider` with a stubbed bridge and reads the result from the root element's
 * inline style, from local storage and from the themes sent to the window. The steps build on each
 * other: `light`, read after the first rendering, is what later states are compared with.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { type Appearance, ThemeProvider, useAppearance } from './theme-provider.tsx';

const themes: unknown[] = [];
const invoke = async (_type: string, payload: { theme: string }) => themes.push(payload.theme);
Object.assign(window, { listingApp: { invoke } });

let appearance: Appearance | null = null;
function Screen() {
  appearance = useAppearance();
  return null;
}

const root = createRoot(document.getElementById('root') as HTMLElement);
after(() => act(async () => root.unmount()));

const { style, dataset } = document.documentElement;
const properties = () => Object.fromEntries([...style].map(name => [name, style.getPropertyValue(name)]));

test('a palette replaces every colour of the one before, is kept, and reaches the window frame', async () => {
  // No palette has this name, so the provider must fall back to the default one.
  localStorage.setItem('appearance.color', 'purple');
  await act(async () =>
    root.render(
      <ThemeProvider>
        <Screen />
      </ThemeProvider>,
    ),
  );
  const light = properties();
  // Six `--ui-…` colours and 27 `--business-…` roles. A new colour in either group changes this
  // number.
  assert.equal(Object.keys(light).length, 33);
  assert.equal(light['--business-side-bg'], '#1F2A3D');
  assert.equal(appearance?.isBusiness, true);

  await act(async () => appearance?.setName('gold'));
  assert.equal(dataset.appearance, 'gold');
  assert.equal(localStorage.getItem('appearance.color'), 'gold');
  assert.equal(style.getPropertyValue('--business-status-warn-bg'), '#49351a');

  await act(async () => appearance?.setName('business'));
  assert.deepEqual(properties(), light);

  // Shows that choosing the current palette again really writes it again: only that can bring the
  // removed variable back.
  style.removeProperty('--ui-icon');
  await act(async () => appearance?.setName('business'));
  assert.deepEqual(properties(), light);
  assert.deepEqual(themes, ['business', 'gold', 'business', 'business']);
});
