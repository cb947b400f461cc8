/*
 * Tests UpdatePanel against a fake bridge in window.listingApp. The bridge records every request
 * with an open reply and keeps the listener for updates. The tests send phases, click buttons by
 * their label and settle the replies themselves, so they decide in which order events and answers
 * arrive. Requests and root are new for each test, while the toasts accumulate.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type { UpdateState } from '../../../contract/updates.ts';
import { UpdatePanel } from './update-panel.tsx';

interface Request {
  type: string;
  /**
   * Stays open until a test settles it. This is how a test can act in the middle of a download.
   */
  reply: PromiseWithResolvers<unknown>;
}

const toasts: unknown[] = [];
// Collects the texts of error messages instead of showing them.
mock.method(message, 'error', (text: unknown) => void toasts.push(text));

let root: Root;
let requests: Request[];
/**
 * Set when the panel subscribes, so show has to run before the first event.
 */
let tell: (update: UpdateState) => void;

beforeEach(() => {
  requests = [];
  Object.assign(window, {
    listingApp: {
      invoke(type: string) {
        const reply = Promise.withResolvers<unknown>();
        requests.push({ type, reply });
        return reply.promise;
      },
      onUpdate(listener: typeof tell) {
        tell = listener;
        return () => {};
      },
    },
  });
  root = createRoot(document.getElementById('root') as HTMLElement);
});
afterEach(async () => {
  // Unmounting comes before the timers are reset, so that the dialog clears its timer while the
  // mock that made it is still active.
  await act(async () => root.unmount());
  mock.timers.reset();
});

/**
 * Without motion, the dialog opens and closes at once, and title can be read directly after a
 * click.
 */
const show = (panel: boolean) =>
  act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <UpdatePanel panel={panel} />
      </ConfigProvider>,
    ),
  );
const update = (phase: UpdateState['phase'], version: string): UpdateState => ({
  phase,
  version,
  notes: '',
  percent: 0,
  error: '',
});
const event = (phase: UpdateState['phase'], version: string) => act(async () => tell(update(phase, version)));
const button = (label: string) =>
  document.querySelector(`[data-action-label="${label}"]`) as HTMLButtonElement;
const click = (label: string) => act(async () => button(label).click());
/**
 * Takes the newest request of the type, so a repeated command gets its own answer. The result is
 * undefined if none was sent.
 */
const reply = (type: string) => requests.findLast(request => request.type === type)?.reply;
const answer = (type: string, value: unknown) => act(async () => reply(type)?.resolve(value));
const installs = () => requests.filter(({ type }) => type === 'updates.install').length;
/**
 * A closed dialog can remain in the document, hidden by its style. It counts as no dialog and
 * gives an empty string.
 */
const title = () => {
  const dialog = document.querySelector<HTMLElement>('.ant-modal-wrap');
  return dialog && dialog.style.display !== 'none'
    ? dialog.querySelector('.ant-modal-title')?.textContent
    : '';
};

test('a new version is offered once, and one click downloads and installs it', async () => {
  await show(false);
  await event('available', '1.1.0');
  assert.match(title() ?? '', /发现新版本 V1\.1\.0$/);
  await click('稍后更新');
  // The same version goes through a further check. Being available again must not reopen the
  // dialog.
  await event('checking', '1.1.0');
  await event('available', '1.1.0');
  assert.equal(title(), '');

  await event('available', '1.2.0');
  await click('立即更新');
  assert.ok(button('立即更新').disabled);
  await event('downloading', '1.2.0');
  // The phase in this answer is what starts the installation. The event before it only changes
  // what is displayed.
  await answer('updates.download', update('downloaded', '1.2.0'));
  assert.equal(installs(), 1);
  await answer('updates.install', update('installing', '1.2.0'));
  assert.equal(title(), '');
});

test('whoever puts the update off during the download gets the download and no installation', async () => {
  await show(false);
  await event('available', '2.0.0');
  await click('立即更新');
  await event('downloading', '2.0.0');
  await click('稍后更新');
  // The answer arrives after the dialog was closed, so the attempt no longer counts and must stop
  // before the installation.
  await answer('updates.download', update('downloaded', '2.0.0'));
  assert.equal(title(), '');
  assert.equal(installs(), 0);
});

test('an installation holds the dialog open, but not for ever', async () => {
  // Has to be on before the dialog starts its wait, or the real timer would run.
  mock.timers.enable({ apis: ['setTimeout'] });
  await show(false);
  await event('available', '3.0.0');
  await event('downloaded', '3.0.0');
  await click('立即更新');
  // The update was already downloaded, so the click asks for the installation directly and sends
  // no download request.
  assert.deepEqual([installs(), reply('updates.download')], [1, undefined]);
  await event('installing', '3.0.0');
  const mark = () => document.querySelector<HTMLButtonElement>('.ant-modal-close');
  assert.ok(button('稍后更新').disabled);
  assert.equal(mark(), null);
  // Matches the longest wait of the dialog. The click needs an act of its own, because the cross
  // exists only after this one has rendered.
  await act(async () => mock.timers.tick(30_000));
  await act(async () => mark()?.click());
  assert.equal(title(), '');
});

test('an installation that came to nothing says why until it is tried again', async () => {
  const reason = () => document.querySelector('.ant-modal-wrap .ant-alert-error')?.textContent;
  await show(false);
  await event('available', '4.0.0');
  await event('downloaded', '4.0.0');
  await click('立即更新');
  await act(async () => reply('updates.install')?.reject(new Error('还有操作没有完成')));
  assert.equal(reason(), '还有操作没有完成');
  await click('立即更新');
  // The second attempt is still unanswered here: the old reason has gone and a second request was
  // sent.
  assert.deepEqual([reason(), installs()], [undefined, 2]);
});

test('the card shows maintenance until the sidecar says that it has ended', async () => {
  const alert = () => document.querySelector('.ant-alert-warning');
  // Waits 5 real milliseconds, so that the work following the rejection can finish before the
  // toast is checked.
  const settle = () => act(() => new Promise<void>(done => setTimeout(done, 5)));
  await show(true);
  await answer('system.update_status', { maintenance: true });
  await click('退出维护');
  await act(async () => reply('system.finish_update')?.reject(new Error('还有任务没有核对')));
  await settle();
  assert.equal(toasts.at(-1), '还有任务没有核对');
  // The failed request leaves the alert in place. It goes only after the answer below says that
  // maintenance is false.
  assert.ok(alert());
  await click('退出维护');
  await answer('system.finish_update', { maintenance: false });
  assert.equal(alert(), null);
});
