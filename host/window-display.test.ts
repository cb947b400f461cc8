/*
 * Checks how the display size is changed, saved, restored and sent to the page. Each test attaches
 * the display to a fake window and a real file in a temporary folder, then sends commands or calls
 * the window's listeners directly. The results are read from three places: the command's answer,
 * the messages posted to the page and the text of the file.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { DisplayState } from '../contract/appearance.ts';
import type { MainWindow, WindowEvents } from '../platform/desktop/index.ts';
import { blockFile } from '../platform/test-system.ts';
import { attach, fitApprovedLayout } from './window-display.ts';

/** A stand-in for the window, with its own file for the display size. It notes the zoom and the posted messages. */
function openWindow(t: TestContext, saved?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'vendara-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'display-size.json');
  if (saved !== undefined) writeFileSync(file, saved);
  const posted: DisplayState[] = [];
  // Holds one listener for each event, so a test can raise the event by calling it.
  const listeners: Partial<WindowEvents> = {};
  let zoom = 1;
  const window = {
    closed: false,
    post: (_channel: string, state: DisplayState) => posted.push(state),
    on: (event: keyof WindowEvents, listener: () => void) => {
      listeners[event] = listener;
    },
    async setZoomFactor(factor: number) {
      // The zoom changes only after a turn of the event loop, as a real window needs time too.
      // Commands that overlap would otherwise go unnoticed.
      await setImmediate();
      zoom = factor;
    },
    zoomFactor: async () => zoom,
  } as unknown as MainWindow;
  return { window, file, folder, posted, listeners };
}

test('the chosen size is saved, with every step and within the limits', async t => {
  const { window, file, posted } = openWindow(t, '{"percent":110}\n');
  const display = attach(window, file);
  assert.deepEqual(await display.command({ action: 'get' }), { percent: 110, zoomFactor: 1.1 });
  assert.equal(posted.length, 0);

  // Sent together without waiting, yet each step must build on the one before: 110 becomes 115,
  // then 120, and the third stays at the limit of 120.
  const steps = [1, 2, 3].map(() => display.command({ action: 'step', delta: 5 }));
  assert.deepEqual(
    (await Promise.all(steps)).map(state => state.percent),
    [115, 120, 120],
  );
  // Reading the size posted nothing. Each step posts, even the third, which changed nothing.
  assert.equal(posted.length, 3);
  // 125 lies above the limit, and 83 isn't a multiple of five. The file below must still hold 120
  // after these refusals.
  await assert.rejects(display.command({ action: 'set', percent: 125 }));
  await assert.rejects(display.command({ action: 'set', percent: 83 }));
  await assert.rejects(display.command({ action: 'step', delta: 10 }), { message: '显示大小每次调整5%' });
  assert.equal(readFileSync(file, 'utf8'), '{"percent":120}\n');
  assert.deepEqual(await display.command({ action: 'reset' }), { percent: 100, zoomFactor: 1 });
});

test('a damaged file gives the standard size and is renamed', async t => {
  const warn = t.mock.method(console, 'warn', () => {});
  // Three kinds of damage: a readable record with a size that isn't allowed, JSON that is cut off,
  // and JSON that holds no record.
  for (const saved of ['{"percent":83}', '{"perc', 'null']) {
    const { window, file, folder } = openWindow(t, saved);
    assert.equal((await attach(window, file).command({ action: 'get' })).percent, 100);
    // The damaged text must survive unchanged under another name. If the folder were empty, the
    // empty default would make the next read fail.
    const [kept = ''] = readdirSync(folder);
    assert.equal(readFileSync(join(folder, kept), 'utf8'), saved);
    assert.notEqual(join(folder, kept), file);
  }
  assert.deepEqual(warn.mock.calls[0]?.arguments, ['显示大小记录无效，恢复100%']);
});

test('a file that another program blocks keeps its size for the next start', async t => {
  const { window, file, folder } = openWindow(t, '{"percent":110}');
  // Read through the callback, so the test can release the file later without a new setup.
  let blocked = true;
  blockFile(t, file, () => blocked);
  assert.equal((await attach(window, file).command({ action: 'get' })).percent, 100);
  // Unlike a damaged file, a blocked one isn't renamed, because its content may be good.
  assert.deepEqual(readdirSync(folder), ['display-size.json']);
  blocked = false;
  // Attaching again plays the next start, which finds the old 110.
  assert.equal((await attach(window, file).command({ action: 'get' })).percent, 110);
});

test('the page gets its size after every load, and once after a resize has ended', async t => {
  const { window, file, posted, listeners } = openWindow(t);
  const display = attach(window, file);
  await display.command({ action: 'get' });
  // Only setTimeout is mocked. The fake zoom waits with setImmediate, which must go on running.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  fitApprovedLayout(window, display);
  listeners.loaded?.();
  // Awaiting a command gives the work that the listener began time to end before the messages are
  // counted.
  await display.command({ action: 'get' });
  assert.equal(posted.length, 1);
  listeners.resized?.();
  t.mock.timers.tick(99);
  // Starts the wait of 100 ms again. After 99 + 99 ms nothing is posted; the one millisecond below
  // completes the wait since this second resize.
  listeners.resized?.();
  t.mock.timers.tick(99);
  await display.command({ action: 'get' });
  assert.equal(posted.length, 1);
  t.mock.timers.tick(1);
  await display.command({ action: 'get' });
  assert.deepEqual(posted[1], { percent: 100, zoomFactor: 1 });

  // The seller uses the browser's zoom control.
  await window.setZoomFactor(1.25);
  listeners.resized?.();
  t.mock.timers.tick(100);
  await display.command({ action: 'get' });
  // The zoom of 125% is brought back to the limit of 120%, and that size is also saved.
  assert.deepEqual(posted[2], { percent: 120, zoomFactor: 1.2 });
  assert.equal(readFileSync(file, 'utf8'), '{"percent":120}\n');
});
