/*
 * Drives windows on foreign pages in a real browser, with local sites answering for the shop and
 * for everything else. Each test opens its own window with its own profile, mostly through
 * openShop, which also gives a Puppeteer page to act as the seller or to look inside. The tests
 * cover where a page may lead, clicks and keys, pages that hang or ask, and what becomes of
 * waiting calls when a page or window goes away. The sites and the list of opened windows are
 * shared and are cleaned up once at the end.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { openSites } from '../../tests/setup/sites/index.ts';
import {
  type ForeignWindow,
  type ForeignWindowOptions,
  foreignPageOf,
  openForeignWindow,
  PageChangedError,
} from './foreign-window.ts';
import { WindowClosedError } from './pipe.ts';

const SHOP = 'https://mobile.yangkeduo.com';
const ELSEWHERE = 'https://elsewhere.example/';
/**
 * The advert page tries to leave as soon as it loads. The offer link asks for a new window, and
 * the button page notes any click on it.
 */
const PAGES: Record<string, string> = {
  '/': `<title>Shop</title><a href="${ELSEWHERE}">away</a><a id="offer" href="/offer" target="_blank">offer</a>
    <form action="${ELSEWHERE}" method="post"></form><button onclick="alert('Sure?')">ask</button>`,
  '/offer': '<h1>Offer</h1>',
  '/button': '<script>onclick = () => { window.clicked = true; }</script>Button',
  '/advert': `<script>location.href = '${ELSEWHERE}'</script><h1>Offer</h1>`,
};

const folder = mkdtempSync(join(tmpdir(), 'foreign-window-'));
const sites = await openSites();
const opened: ForeignWindow[] = [];

// One path never gets an answer, which keeps a load pending, and one redirects away from the shop.
// Other origins all answer, so a page that got there would show it.
sites.answer = ({ origin, pathname }) => {
  if (pathname === '/never') return new Promise(() => {});
  if (pathname === '/leave') return { status: 302, headers: { Location: ELSEWHERE } };
  return origin === SHOP ? PAGES[pathname] : 'Elsewhere';
};

// The browsers have to end before their profiles can be removed. The retries are for files that
// are still held for a moment.
after(async () => {
  await Promise.all(opened.map(window => window.close()));
  await sites.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** A window on the shop, and its page as the seller has it. */
async function openShop(options: Partial<ForeignWindowOptions> = {}): Promise<[ForeignWindow, Page]> {
  // The count of windows so far names the profile, so the first gets 0 and the next 1. Two windows
  // never share one.
  const profile = join(folder, `${opened.length}`);
  const window = await openWindow(profile, options);
  return [window, await foreignPageOf(profile)];
}

async function openWindow(
  profile: string,
  options: Partial<ForeignWindowOptions> = {},
): Promise<ForeignWindow> {
  const mayOpen = (address: string) => new URL(address).origin === SHOP;
  // The options come last, so a test can replace any of these values, even mayOpen.
  const window = await openForeignWindow({
    profile,
    title: '读取',
    width: 1000,
    height: 700,
    mayOpen,
    ...options,
  });
  // It is noted before the load, so that it gets closed even if the load fails.
  opened.push(window);
  await window.load(`${SHOP}/`);
  return window;
}

/**
 * Tries 100 times with 50 ms between, so it gives up after about five seconds. The condition may
 * be async, as its result is awaited.
 */
async function until(condition: () => unknown): Promise<void> {
  for (let tries = 0; tries < 100; tries += 1) {
    if (await condition()) return;
    await pause(50);
  }
  assert.fail('The condition was never true');
}

test('no way leads to a page that may not be opened, and no window comes with it', async () => {
  const [window, page] = await openShop();
  const session = await page.createCDPSession();
  // These are the ways out of a page: scripts, a redirect, a link, a form, a frame, a refresh, new
  // windows, and addresses for other programs. They run one after another on the same page, which
  // must still be there after each.
  const attempts = [
    `location.href = '${ELSEWHERE}'`,
    `location.href = '/leave'`,
    `document.querySelector('a').click()`,
    `document.forms[0].submit()`,
    `document.body.append(Object.assign(document.createElement('iframe'), {
      srcdoc: '<script>top.location = "${ELSEWHERE}"</script>' }))`,
    `document.head.insertAdjacentHTML('beforeend', '<meta http-equiv="refresh" content="0;url=${ELSEWHERE}">')`,
    `open('${ELSEWHERE}')`,
    `open('/offer')`,
    `document.querySelector('#offer').click()`,
    `location.href = 'shopapp://offer'`,
    `document.body.append(Object.assign(document.createElement('iframe'), { src: 'shopapp://offer' }))`,
    `open('shopapp://offer')`,
  ];
  for (const attempt of attempts) {
    // As a user gesture, the attempt isn't stopped merely by the browser's popup blocker. The 0 at
    // the end keeps the result a plain number.
    await session.send('Runtime.evaluate', { expression: `${attempt}; 0`, userGesture: true });
    // A navigation takes a moment to begin. Without the pause, the address would be compared too
    // early to prove anything.
    await pause(150);
    assert.equal(await window.address(), `${SHOP}/`, attempt);
  }
  // While the browser asks whether another program may be opened, no click gets through.
  await page.evaluate('{ document.onclick = () => { window.clicked = true; }; }');
  await window.click({ x: 900, y: 500 });
  assert.equal(await page.evaluate('window.clicked'), true);

  await assert.rejects(window.load(`${SHOP}/leave`));
  // The page itself is allowed, so the load succeeds, and only its jump elsewhere has to fail.
  await window.load(`${SHOP}/advert`);
  assert.equal(await window.address(), `${SHOP}/advert`);
  await until(async () => (await page.browser().pages()).length === 1);
  // It isn't enough that nothing was shown: the sites must not even have been asked. They are
  // shared, so this has to come before the tests that do open the offer.
  assert.deepEqual(
    sites.asked.filter(address => address === ELSEWHERE || address.endsWith('/offer')),
    [],
  );
});

test('a page that wants its own window can take the place of the one that is shown', async () => {
  const [window, page] = await openShop({ staysInWindow: true });
  await page.click('#offer');
  await until(async () => (await window.address()) === `${SHOP}/offer`);
  await page.goBack();
  assert.equal(await window.address(), `${SHOP}/`);
  // Going back keeps the later entry in the history, so the offer is still last. Only the end is
  // compared, as there may be entries from before the shop.
  assert.deepEqual((await window.history()).slice(-2), [`${SHOP}/`, `${SHOP}/offer`]);
});

test('a minimised page keeps its pace and takes clicks, until it is shown again', async () => {
  const [window, page] = await openShop();
  // The braces make it a block, so that several statements can be evaluated. The body gets a
  // height so that the click at 300, 200 lands on it.
  await page.evaluate(`{
    window.ticks = 0;
    setInterval(() => ticks++, 20);
    document.body.onclick = ({ isTrusted, clientX, clientY }) => { window.clicked = [isTrusted, clientX, clientY].join(); };
    document.body.style.height = '500px';
  }`);
  const session = await page.createCDPSession();
  const { windowId } = await session.send('Browser.getWindowForTarget');
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
  const state = async () => (await session.send('Browser.getWindowBounds', { windowId })).bounds.windowState;
  // Minimising isn't instant, and ticks counted before it would prove nothing.
  await until(async () => (await state()) === 'minimized');
  const before = Number(await page.evaluate('ticks'));
  await pause(1000);
  // A timer of 20 ms fires about 50 times in a second. More than 20 leaves room for a slow
  // machine, yet a timer held back to once a second would fail.
  assert.ok(Number(await page.evaluate('ticks')) - before > 20);
  await window.click({ x: 300, y: 200 });
  assert.equal(await window.run('() => document.title'), '读取');
  // The handler set its variable in the page's own world, so the script has to run there to see
  // it. The text also shows that the click is trusted and that its position is exact.
  assert.equal(await window.run('() => window.clicked', null, { inPage: true }), 'true,300,200');
  await window.show();
  assert.equal(await state(), 'normal');
});

test('a click counts as soon as the page has come', async () => {
  const [window] = await openShop();
  await window.load(`${SHOP}/button`);
  // There is no pause after the load, because the click must not get lost right then.
  await window.click({ x: 300, y: 200 });
  assert.equal(await window.run('() => window.clicked', null, { inPage: true }), true);
});

test('the seller can ask to keep the page', async () => {
  let pressed = 0;
  // Every address is allowed here, so that the key can be tried on a page outside the shop.
  const [window, page] = await openShop({ onExportKey: () => pressed++, mayOpen: () => true });
  await window.load(ELSEWHERE);
  // Control and S alone must not count. Shift is added for the second press, so exactly one report
  // is expected.
  await page.keyboard.down('Control');
  await page.keyboard.press('KeyS');
  await page.keyboard.down('Shift');
  await page.keyboard.press('KeyS');
  await until(() => pressed > 0);
  assert.equal(pressed, 1);
});

test('while a page asks the seller something, the wait for it has an end', async t => {
  const [window, page] = await openShop();
  const button = await centreOf(page, 'button');
  const asked = new Promise(resolve => page.once('dialog', resolve));
  // The clock is replaced only once the window is open and the button measured, since those steps
  // may need real timers.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const clicking = assert.rejects(window.click(button), /是否在等你回答/);
  // The dialog must be open before the clock moves, or the click could run out of time for another
  // reason. Nobody answers it, so the page stays blocked for the second wait too.
  await asked;
  t.mock.timers.tick(30_000);
  await clicking;
  const running = assert.rejects(window.run('() => 1'), /是否在等你回答/);
  t.mock.timers.tick(30_000);
  await running;
});

test('a page that hangs or never stops asking gives way to the next one', async () => {
  // Puppeteer would wait for minutes for the answers of a page that was ended.
  const window = await openWindow(join(folder, 'stuck'));
  // The first script keeps the page busy for good, and the second opens a new alert after each
  // one.
  for (const script of ['while (true);', 'while (true) alert(1);']) {
    // The delay of 50 ms lets this call return before the page hangs. The pause of 150 ms then
    // makes sure that it does.
    await window.run(`() => { setTimeout(() => { ${script} }, 50); }`, null, { inPage: true });
    await pause(150);
    await window.load(`${SHOP}/offer`);
    assert.equal(await window.run('() => document.body.innerText'), 'Offer');
  }
});

test('an answer that is longer than the program could hold is refused, and the next one comes', async () => {
  const [window] = await openShop();
  // The refusal must cost only this answer: the same window has to serve the next call.
  await assert.rejects(window.run(`() => 'x'.repeat(150e6)`, null, { inPage: true }));
  assert.equal(await window.run('() => 1'), 1);
});

test('what waits for a page fails when the page is left or its window closed', async () => {
  const [window, page] = await openShop();
  // The script never settles by itself, so only leaving the page can end it. The expectation is
  // set up before the load, so the rejection finds a handler.
  const left = assert.rejects(window.run('() => new Promise(() => {})'), PageChangedError);
  await window.load(`${SHOP}/offer`);
  await left;

  // A tab that the seller adds would have no guard.
  const browser = await page.browser().target().createCDPSession();
  await browser.send('Target.createTarget', { url: 'about:blank' });
  await until(async () => (await page.browser().pages()).length === 1);

  const loading = assert.rejects(window.load(`${SHOP}/never`), WindowClosedError);
  // The window is closed only after the request has arrived, so the load is surely under way.
  await until(() => sites.asked.includes(`${SHOP}/never`));
  // Closing may fail, because the browser can go away with its last page.
  await page.close().catch(() => {});
  await loading;
  assert.equal(window.closed, true);
  await assert.rejects(window.run('() => 1'), WindowClosedError);
});

/**
 * Gives the middle of an element for a click. A box at 10, 20 that is 80 wide and 30 high gives
 * 50, 35. A missing or invisible element has no box and fails the test.
 */
async function centreOf(page: Page, selector: string): Promise<{ x: number; y: number }> {
  const box = await (await page.$(selector))?.boundingBox();
  assert.ok(box);
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}
