import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { JSDOM, VirtualConsole } from 'jsdom';
import type { ListingApp } from '../contract/bridge.ts';
import { PAGE_COMMANDS } from '../contract/commands/index.ts';
import { pageScript } from '../platform/page-script.ts';

const bridge = await pageScript(new URL('./bridge-and-keyboard.page.ts', import.meta.url));

let page: JSDOM['window'];
let listingApp: ListingApp;
let post: (channel: string, message: unknown) => void;
let sent: unknown[];

// The function runs from its source text, as in the real window: nothing else of this module exists there.
beforeEach(() => {
  page = new JSDOM('', { runScripts: 'outside-only', virtualConsole: new VirtualConsole() }).window;
  sent = [];
  const start = page.eval(`(${bridge})`) as (host: object) => void;
  start({
    settings: { allowed: PAGE_COMMANDS },
    async send(message: unknown) {
      sent.push(structuredClone(message));
      return 'answered';
    },
    receive(listener: typeof post) {
      post = listener;
    },
  });
  listingApp = page.listingApp;
});

test('the page reaches the host with its own commands only', async () => {
  assert.equal(await listingApp.invoke('updates.install'), 'answered');
  assert.equal(await listingApp.invoke('builder.get', { id: 'd' }), 'answered');
  const expected = [
    { type: 'updates.install', payload: {} },
    { type: 'builder.get', payload: { id: 'd' } },
  ];
  assert.deepEqual(sent, expected);

  const invoke = listingApp.invoke as (type: string) => Promise<unknown>;
  assert.throws(() => invoke('builder.import_folder'), /不支持的命令：builder.import_folder/);
  assert.throws(() => invoke('constructor'), /不支持的命令/);
  assert.deepEqual(sent, expected);
});

test('the page can neither replace nor change its connection to the host', () => {
  page.eval("listingApp = {}; listingApp.invoke = () => 'mine'; delete window.listingApp");
  assert.equal(page.listingApp, listingApp);
  assert.ok(Object.isFrozen(listingApp));
});

test('a subscription gets the events of its channel until it is removed, even when another one fails', () => {
  const heard: string[] = [];
  const hear = (event: object) => heard.push(JSON.stringify(event));
  listingApp.onEvent(() => {
    throw new Error('broken');
  });
  const stop = listingApp.onEvent(hear);
  listingApp.onEvent(hear);
  listingApp.onDisplay(hear);
  post('sidecar:event', { n: 1 });
  stop();
  stop();
  post('sidecar:event', { n: 2 });
  post('window:display', { percent: 90 });
  assert.deepEqual(heard, ['{"n":1}', '{"n":1}', '{"n":2}', '{"percent":90}']);
});

test('only Ctrl with the wheel or a key changes the display size', () => {
  const up = { action: 'step', delta: 5 };
  const down = { action: 'step', delta: -5 };
  const reset = { action: 'reset' };
  const cases: [kind: 'wheel' | 'keydown', event: object, payload: object | null][] = [
    ['wheel', { ctrlKey: true, deltaY: -100 }, up],
    ['wheel', { ctrlKey: true, deltaY: 100 }, down],
    ['wheel', { ctrlKey: true, deltaX: 100 }, null],
    ['wheel', { deltaY: 100 }, null],
    ['keydown', { ctrlKey: true, key: '=' }, up],
    ['keydown', { ctrlKey: true, shiftKey: true, key: '+' }, up],
    ['keydown', { ctrlKey: true, code: 'NumpadAdd' }, up],
    ['keydown', { ctrlKey: true, key: '-' }, down],
    ['keydown', { ctrlKey: true, key: '_' }, down],
    ['keydown', { ctrlKey: true, code: 'NumpadSubtract' }, down],
    ['keydown', { ctrlKey: true, key: '0' }, reset],
    ['keydown', { ctrlKey: true, code: 'Numpad0' }, reset],
    ['keydown', { ctrlKey: true, key: '9' }, null],
    ['keydown', { ctrlKey: true, altKey: true, key: '-' }, null],
    ['keydown', { ctrlKey: true, metaKey: true, key: '-' }, null],
    ['keydown', { key: '-' }, null],
  ];
  for (const [kind, details, payload] of cases) {
    sent = [];
    const Event = kind === 'wheel' ? page.WheelEvent : page.KeyboardEvent;
    const event = new Event(kind, { ...details, bubbles: true, cancelable: true });
    page.document.body.dispatchEvent(event);
    assert.deepEqual(sent, payload ? [{ type: 'window.display', payload }] : [], JSON.stringify(details));
    assert.equal(event.defaultPrevented, payload !== null);
  }
});

test('browser keys that would leave the page are blocked, and the keys of text fields work', () => {
  const held = (details: object) => {
    const event = new page.KeyboardEvent('keydown', { ...details, bubbles: true, cancelable: true });
    return !page.document.body.dispatchEvent(event);
  };
  for (const key of ['r', 'R', 'w', 'p']) assert.ok(held({ key, ctrlKey: true }), key);
  for (const key of ['F5', 'BrowserRefresh']) assert.ok(held({ key }), key);
  assert.ok(held({ key: 'F4', ctrlKey: true }));
  assert.ok(held({ key: 'C', ctrlKey: true, shiftKey: true }));
  for (const key of ['c', 'v', 'x', 'z', 'a', 'f']) assert.ok(!held({ key, ctrlKey: true }), key);
  assert.ok(!held({ key: 'r' }));
});
