/*
 * Runs the desktop window against a real browser and checks, from inside its page and from the
 * host's side, what passes between the two and what is kept out. Most tests share one desktop,
 * window, page and debugging session, which are opened before the first test is registered. They
 * run in their written order and leave traces in that window, such as its size, its loaded
 * document and the command count, so the test that closes it has to come last. Tests that need
 * another address, a hanging page or a changed browser open a desktop of their own. Effects that
 * come later are polled for with `until`, while effects that must not happen get a short fixed
 * wait.
 */
import assert from 'node:assert/strict';
import childProcess from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import type { AddressInfo } from 'node:net';
import type { Writable } from 'node:stream';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { frozen } from '../frozen.ts';
import { type MainWindow, pageOf } from './index.ts';
import { testDesktop, testWindow } from './test-desktop.ts';

/**
 * The handlers spread this into a new object for each answer. So the host never returns the same
 * object twice, and equal answers can be recognised only by what is in them.
 */
const polled = { open: 1, product: frozen({ name: '杯子' }) };
/**
 * Counts what reaches the host, whatever the page then makes of the answer.
 */
let commandCount = 0;
const commands: Record<string, () => Promise<unknown>> = {
  nothing: async () => undefined,
  none: async () => null,
  polled: async () => ({ ...polled }),
  other: async () => ({ ...polled }),
  // Quotes, U+2028 and a closing script tag are what breaks a text that is pasted into script
  // source or HTML without escaping.
  text: async () => '夏季"连衣裙"\u2028</script>',
  // With the "x" at the start, every cut between two pieces is inside a surrogate pair.
  large: async () => ({ __proto__: null, text: `x${'👗'.repeat(1_000_000)}` }),
  broken: () => Promise.reject(new Error('店铺不存在')),
  // `JSON.stringify` throws on such a record. The page must get an error for it rather than wait
  // forever.
  circular: async () => {
    const record: Record<string, unknown> = {};
    record.self = record;
    return record;
  },
};

const desktop = testDesktop();
const window: MainWindow = await testWindow(desktop, {
  fixedTitle: 'Vendara · 测试',
  onCommand: async message => {
    const { type, payload } = message as { type: string; payload: unknown };
    commandCount += 1;
    // An unknown type is answered with undefined, like `nothing`.
    return type === 'echo' ? payload : commands[type]?.();
  },
});
const page: Page = await pageOf(window);
/**
 * The raw protocol is needed for what `page.evaluate` can't do: act with a user gesture, and read
 * or set the bounds of the window.
 */
const session = await page.createCDPSession();
const { windowId } = await session.send('Browser.getWindowForTarget');

/**
 * An array, so that a template string turns it into one comparable text, such as
 * `normal,1000,700`.
 */
async function bounds() {
  const { bounds } = await session.send('Browser.getWindowBounds', { windowId });
  return [bounds.windowState, bounds.width, bounds.height];
}

/**
 * Tries 100 times with 50 ms between, so it gives up after about 5 seconds plus the time that the
 * condition itself takes. A condition that throws ends the wait at once.
 */
async function until(condition: () => Promise<boolean> | boolean): Promise<void> {
  for (let tries = 0; tries < 100; tries++) {
    if (await condition()) return;
    await sleep(50);
  }
  assert.fail('The condition was never true');
}

// All six commands are under way together, so each answer must also find its own question.
// `undefined` is compared inside the page, because a result that travels as JSON can't tell it
// from the null of `none`.
test('a command gets the answer of the host, of any size', async () => {
  assert.deepEqual(
    await page.evaluate(`Promise.all([
      host.send({ type: 'nothing' }).then(result => result === undefined),
      host.send({ type: 'none' }),
      host.send({ type: 'text' }),
      host.send({ type: 'broken' }).catch(error => error.message),
      host.send({ type: 'circular' }).catch(error => error instanceof Error),
      host.send({ type: 'large' }).then(({ text }) => text === 'x' + '👗'.repeat(1_000_000)),
    ])`),
    [true, null, '夏季"连衣裙"\u2028</script>', '店铺不存在', true, true],
  );
  // The other direction: 2,000,001 UTF-16 units go to the host and back. The text is built and
  // compared in the page, so the test's own connection carries just this short expression.
  const sent = `'x' + '👗'.repeat(1_000_000)`;
  assert.equal(
    await page.evaluate(`host.send({ type: 'echo', payload: ${sent} }).then(text => text === ${sent})`),
    true,
  );
});

test('the host is always asked, but an answer that the page still has is not sent again', async () => {
  /** For each answer, the place of the first one that is the same object, and its content. */
  const poll = (type: string, times: number) =>
    page.evaluate(`(async () => {
      const answers = [];
      while (answers.length < ${times}) answers.push(await host.send({ type: '${type}' }));
      return answers.map(answer => answers.indexOf(answer) + answer.product.name + answer.open);
    })()`);
  // In the results, the leading digit tells objects apart. `0, 1, 1, 1` means that the second
  // answer was a new object and that the third and fourth were that same object again.
  const before = commandCount;
  // The first answer isn't kept: most questions are asked only once.
  assert.deepEqual(await poll('polled', 4), ['0杯子1', '1杯子1', '1杯子1', '1杯子1']);
  // The page reused its object, yet the host was asked all four times. Otherwise a change on the
  // host would go unnoticed.
  assert.equal(commandCount, before + 4);
  polled.product = frozen({ name: '水壶' });
  // Changed content arrives at the first question. This type has been asked before, so the new
  // answer is kept at once and both places are 0.
  assert.deepEqual(await poll('polled', 2), ['0水壶1', '0水壶1']);
  polled.open = 2;
  // What is kept belongs to a type: `other` begins again with an answer that isn't kept, although
  // `polled` has been asked often.
  assert.deepEqual(await poll('other', 3), ['0水壶2', '1水壶2', '1水壶2']);
  assert.deepEqual(await poll('polled', 1), ['0水壶2']);
  // The new document has none of the old objects. The content hasn't changed, but the host must
  // send it in full again, and the count starts anew as `0, 1, 1`.
  await page.reload();
  assert.deepEqual(await poll('polled', 3), ['0水壶2', '1水壶2', '1水壶2']);
});

test('messages arrive in their order, also after a reload', async () => {
  await page.reload();
  // The first listener throws at every message. The second one must still get them all.
  await page.evaluate(`{
    window.got = [];
    host.receive(() => { throw new Error('an error of the page'); });
    host.receive((channel, { percent }) => got.push(channel, percent));
  }`);
  for (const percent of [80, 85, 90]) window.post('window:display', { percent, zoomFactor: 1 });
  // Three messages with two entries each, the channel and the percentage.
  await until(() => page.evaluate('got.length === 6') as Promise<boolean>);
  assert.equal(await page.evaluate('got.join()'), 'window:display,80,window:display,85,window:display,90');
});

test('the connection to the host is visible neither in the page nor in its frames', async () => {
  // A new frame has a global object of its own, where a binding could show up even if it was
  // removed from the main one. `Reflect.ownKeys` also lists properties that aren't enumerable.
  const visible = await page.evaluate(`{
    const frame = document.createElement('iframe');
    document.body.append(frame);
    const names = [window, frame.contentWindow].flatMap(Reflect.ownKeys).map(String);
    names.filter(name => name.startsWith('vendara') || name === 'reportResized');
  }`);
  assert.deepEqual(visible, []);
});

test('the window stays at its page and opens no other window', async () => {
  const attempts = [
    `location.href = 'https://example.com/'`,
    `location.href = 'about:blank'`,
    `location.href = '/other'`,
    `location.href = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))`,
    `Object.assign(document.createElement('a'), { href: 'data:,x', download: 'x.txt' }).click()`,
    `document.body.append(Object.assign(document.createElement('form'), { action: 'https://example.com/' }));
     document.querySelector('form').submit()`,
  ];
  // This variable lives as long as the document. If an attempt replaced or reloaded the page,
  // `kept` would be gone, even with the address unchanged.
  await page.evaluate('window.kept = true');
  for (const attempt of attempts) {
    await page.evaluate(`${attempt}; 0`);
    // There is no event to wait for when nothing happens, so a navigation gets this time to show
    // itself.
    await sleep(100);
    assert.equal(await page.evaluate('kept && location.href'), 'https://vendara/', attempt);
  }
  // Without a user gesture, the browser's popup blocker could stop `open` by itself, and the test
  // would prove nothing about the window.
  await session.send('Runtime.evaluate', {
    expression: `window.other = open('about:blank'); 0`,
    userGesture: true,
  });
  await until(() => page.evaluate('other.closed') as Promise<boolean>);
});

test('the page reaches no server, except when it comes from a developer on this machine', async () => {
  let calls = 0;
  // Counts UDP packets. A WebRTC call asks its STUN server this way, past everything that governs
  // HTTP requests.
  const callee = createSocket('udp4', () => calls++).bind(0, '127.0.0.1');
  await once(callee, 'listening');
  after(() => callee.close());
  const asked: string[] = [];
  // The CORS header lets a page of any origin read the answer, so a rejected `fetch` can't be
  // blamed on this server.
  const server = createServer(({ url = '' }, response) => {
    asked.push(url);
    response
      .setHeader('Access-Control-Allow-Origin', '*')
      .setHeader('Content-Type', 'text/html')
      .end('<p>dev');
  });
  // The socket is destroyed after it is noted, so the page sees an error whether or not it got
  // through. Only `asked` tells the two cases apart.
  server.on('upgrade', ({ url = '' }, socket) => {
    asked.push(url);
    socket.destroy();
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  after(() => server.close());
  const { port } = server.address() as AddressInfo;
  const reach = `Promise.allSettled([
    fetch('http://127.0.0.1:${port}/data'),
    new Promise(resolve => { new WebSocket('ws://127.0.0.1:${port}/socket').onerror = resolve; }),
  ]).then(([{ status }]) => status)`;
  // The last candidate is null, which resolves the promise. Awaiting it therefore means that the
  // browser has finished gathering, and a packet to the STUN server would have been sent by then.
  const call = `{
    const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${callee.address().port}' }] });
    call.createDataChannel('');
    call.setLocalDescription();
    new Promise(resolve => { call.onicecandidate = ({ candidate }) => candidate ?? resolve(); });
  }`;

  assert.equal(await page.evaluate(reach), 'rejected');
  await page.evaluate(call);
  assert.deepEqual([asked, calls], [[], 0]);

  const developing = await pageOf(await testWindow(testDesktop(`http://127.0.0.1:${port}/`)));
  assert.equal(await developing.evaluate(reach), 'fulfilled');
  // The exception is for the developer's server, not for the network as a whole.
  assert.equal(await developing.evaluate(`fetch('https://example.com/').catch(() => 'refused')`), 'refused');
  assert.equal(await developing.evaluate(`host.send('from there')`), 'from there');
  assert.ok(asked.includes('/data') && asked.includes('/socket'));
  await developing.evaluate(`${call}; 0`);
  await until(() => calls > 0);

  // Also there, a new window of the page is closed before it loads anything. A frame is allowed.
  const seller = await developing.createCDPSession();
  for (const opener of [
    `window.other = open('http://127.0.0.1:${port}/opened')`,
    `Object.assign(document.createElement('a'), { href: '/opened', target: '_blank' }).click()`,
  ]) {
    await seller.send('Runtime.evaluate', { expression: `${opener}; 0`, userGesture: true });
    // Gives the new window time to appear. Else the count could be 1 because it hasn't opened yet.
    await sleep(200);
    await until(async () => (await developing.browser().pages()).length === 1);
  }
  assert.equal(asked.includes('/opened'), false);
  await developing.evaluate(`{
    document.body.append(Object.assign(document.createElement('iframe'), { src: '/frame' }));
  }`);
  await until(() => asked.includes('/frame'));
});

test('the page runs only the served scripts, and has only the permission for the clipboard', async () => {
  // An inline script runs while it is being appended, so the check directly after it is enough.
  const inline = `{
    const script = document.createElement('script');
    script.textContent = 'window.injected = true';
    document.head.append(script);
    'injected' in window;
  }`;
  assert.equal(await page.evaluate(inline), false);

  const names = ['clipboard-read', 'clipboard-write', 'geolocation', 'notifications', 'camera'];
  const states = await page.evaluate(`Promise.all(
    ${JSON.stringify(names)}.map(async name => (await navigator.permissions.query({ name })).state),
  )`);
  assert.deepEqual(states, ['granted', 'granted', 'denied', 'denied', 'denied']);
  // Tries the real calls too, not just the reported states. `getDisplayMedia` needs a user
  // gesture, and would be rejected without one for that reason alone.
  const { result } = await session.send('Runtime.evaluate', {
    expression: `Promise.allSettled([
      new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(resolve, reject)),
      navigator.mediaDevices.getDisplayMedia(),
    ]).then(answers => answers.map(({ status }) => status).join())`,
    userGesture: true,
    awaitPromise: true,
  });
  assert.equal(result.value, 'rejected,rejected');
});

test('the page cannot change a fixed title', async () => {
  await page.evaluate(`document.title = 'other'`);
  await page.evaluate(`document.querySelector('title').textContent = 'another'`);
  assert.equal(await page.title(), 'Vendara · 测试');
});

test('the window starts maximised, gets its normal size when restored, and never stays too small', async () => {
  let resized = 0;
  window.on('resized', () => resized++);
  assert.equal((await bounds())[0], 'maximized');
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
  await until(async () => `${await bounds()}` === 'normal,1000,700');
  // The width of 600 is below the minimum and becomes 800, while the height of 600 is accepted as
  // it is.
  await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 600, height: 600 } });
  await until(async () => `${await bounds()}` === 'normal,800,600');
  // Two changes of size were made, and one change may be reported more than once.
  assert.ok(resized >= 2);
});

test('a minimised window is brought to the front', async () => {
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
  await until(() => page.evaluate('document.hidden') as Promise<boolean>);
  await window.focus();
  await until(() => page.evaluate('!document.hidden && document.hasFocus()') as Promise<boolean>);
});

test('the page keeps its display size after a reload', async () => {
  await window.setZoomFactor(0.85);
  assert.equal(await window.zoomFactor(), 0.85);
  await page.reload();
  assert.equal(await window.zoomFactor(), 0.85);
  // Back to the normal size, because the following tests use the same window.
  await window.setZoomFactor(1);
  assert.equal(await window.zoomFactor(), 1);
});

test('the colours of the frame stay after a reload', async () => {
  await window.setFrameColors({ background: '#031416', symbols: '#e8f5ff' });
  await page.reload();
  // Polled, since the element may not be there yet when the reload has ended.
  await until(
    async () =>
      (await page.evaluate(`document.querySelector('meta[name=theme-color]')?.content`)) === '#031416',
  );
});

/** Makes the page run a script when its window is closed, and then keep the window open. */
async function keepOpen(page: Page, script = ''): Promise<() => Promise<unknown>> {
  const seller = await page.createCDPSession();
  // The browser ignores a page's wish to stay open until the user has interacted with it, hence
  // the gesture.
  await seller.send('Runtime.evaluate', {
    expression: `onbeforeunload = event => { event.preventDefault(); ${script} }; 0`,
    userGesture: true,
  });
  // `Page.close` runs the page's `beforeunload` handler, as a click on the window's close button
  // does.
  return () => seller.send('Page.close');
}

test('a page can keep its window open until it closes it itself', async () => {
  const held = await testWindow(testDesktop());
  const page = await pageOf(held);
  const close = await keepOpen(page, 'window.asked = true;');
  await close();
  await until(() => page.evaluate('window.asked') as Promise<boolean>);
  assert.equal(held.closed, false);
  // The handler has to go first, or it would hold up this `close()` as well. The call may fail
  // because its page disappears before it can answer.
  await page.evaluate('onbeforeunload = null; close()').catch(() => {});
  await until(() => held.closed);
});

test('a window can be closed although its page hangs', async t => {
  // Switched on before the window opens, so that an interval started while opening is already a
  // mocked one. The pauses in `until` use `setTimeout` and stay real.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const held = await testWindow(testDesktop());
  const close = await keepOpen(await pageOf(held), 'for (;;);');
  // Each try asks to close again and moves the mocked clock by one second, so the whole wait
  // covers up to 100 seconds of it in about 5 real ones.
  await until(() => {
    close().catch(() => {});
    t.mock.timers.tick(1000);
    return held.closed;
  });
});

test('the window also opens when the browser lacks a command that is not necessary', async t => {
  // Taken before the mock is in place; the replacement would otherwise call itself.
  const { spawn } = childProcess;
  t.mock.method(childProcess, 'spawn', (...started: Parameters<typeof spawn>) => {
    const child = spawn(...started);
    // The browser reads its debugging commands from file descriptor 3, as JSON texts that each end
    // with a NUL character. `slice(0, -1)` below cuts that off, which requires that one write
    // holds exactly one command.
    const input = child.stdio[3] as Writable;
    const write = input.write.bind(input);
    t.mock.method(input, 'write', (text: string) => {
      const command = JSON.parse(text.slice(0, -1));
      // A command with a `sessionId` is meant for a page, one without it for the browser as a
      // whole. The renamed command keeps its `id`, so the browser's error still reaches the one
      // who sent it.
      const lacking = command.sessionId ? /^(?:Browser|Emulation)\./ : /^Fetch\./;
      const method = lacking.test(command.method) ? 'Unknown.command' : command.method;
      return write(`${JSON.stringify({ ...command, method })}\0`);
    });
    return child;
  });
  // Modules that import `spawn` by name see the mock only after this call. For the same reason,
  // the restoring below has to come before its own call.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const page = await pageOf(await testWindow(testDesktop()));
  assert.equal(await page.evaluate(`host.send('from there')`), 'from there');
});

test('the program ends at once, even when its page keeps the window open', async () => {
  const desktop = testDesktop();
  // The returned function isn't called: the handler alone must not delay the end of the program.
  await keepOpen(await pageOf(await testWindow(desktop)));
  const start = Date.now();
  await desktop.close();
  assert.ok(Date.now() - start < 4000, 'The browser had to be killed');
});

test('when the seller closes the window, the host gets one event, and later messages do nothing', async () => {
  let closed = 0;
  window.on('closed', () => closed++);
  // The session may end together with its page, before the command is answered.
  await session.send('Page.close').catch(() => {});
  await until(() => window.closed);
  window.post('window:display', { percent: 80, zoomFactor: 1 });
  // Closing the desktop after its window is gone must neither fail nor report `closed` a second
  // time.
  await desktop.close();
  assert.equal(closed, 1);
});
