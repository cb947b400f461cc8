/*
 * Drives the dialog through the DOM, with a fake `invoke` in place of the host. The helpers find
 * fields and buttons by their visible labels, and the tests then check what was sent, what the
 * parent got and where the focus is. `saved` is emptied after each test, but `taken` and `closed`
 * run on, so the first test, which expects `closed` to be 0, must stay ahead of those that save
 * successfully.
 */
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { ImageChannel, ImageProfileForm } from '../../contract/images/channels.ts';
import { typeInto } from '../kit/test-typing.ts';
import type { StoppedChannel } from './channel-form.ts';
import { ImageChannelDialog } from './index.ts';

const ARK = 'ark_seedream_5_flash';
const channel = (own: Partial<ImageChannel>): ImageChannel => ({
  id: 'mine',
  name: '小满的账号',
  protocol: ARK,
  base_url: 'https://ark.example',
  model: 'flash',
  has_key: true,
  saved_at: '2026-12-01',
  ...own,
});
const BUILTIN = channel({ id: 'system-builtin-seedream', name: '系统内置' });

// The editor calls this when a save is refused, and nothing here depends on scrolling.
Element.prototype.scrollIntoView = () => {};
// Otherwise, a toast would continue after its test.
mock.method(message, 'success', () => {});

const root = createRoot(document.getElementById('root') as HTMLElement);
/**
 * Waits inside `act`, so that updates from answers arriving in this time are rendered before the
 * test goes on.
 */
const settle = () => act(() => new Promise<void>(done => setTimeout(done, 20)));
const field = (label: string) => {
  // Compares the whole text, so `密钥` doesn't find `访问密钥`.
  const found = [...document.querySelectorAll('label')].find(({ textContent }) => textContent === label);
  return document.getElementById(found?.htmlFor ?? '') as HTMLInputElement;
};
const press = async (label: string) => {
  const button = document.querySelector<HTMLButtonElement>(`[data-action-label="${label}"]`);
  await act(async () => button?.click());
  await settle();
};
const choose = async (label: string, option: string) => {
  // The select opens on mousedown, not on click. Its options are drawn outside the form, hence the
  // search through the document.
  await act(async () => field(label).dispatchEvent(new MouseEvent('mousedown', { bubbles: true })));
  await act(async () => document.querySelector<HTMLElement>(`.ant-select-item[title="${option}"]`)?.click());
};

let saved: ImageProfileForm[] = [];
/**
 * Answers with the sent form as a stored channel. The form has no `has_key`, so the default of
 * true applies, as if the key had been kept.
 */
let save = async (form: ImageProfileForm): Promise<ImageChannel[]> => [channel(form as ImageChannel)];
const taken: [ImageChannel[], string][] = [];
let closed = 0;

async function open(
  channels: ImageChannel[],
  image_simulation = false,
  stopped?: StoppedChannel,
): Promise<void> {
  const answers: Record<string, (form: ImageProfileForm) => unknown> = {
    'app.info': () => ({ image_simulation }),
    'sop.image_profiles': () => channels,
    'sop.image_profile_save': form => {
      saved.push(form);
      // Looks `save` up at the time of the call, so a test can replace it while the dialog is
      // open.
      return save(form);
    },
  };
  const invoke = async (type: string, payload: ImageProfileForm) => answers[type]?.(payload);
  Object.assign(window, { listingApp: { invoke } });
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <ImageChannelDialog
          open
          stopped={stopped}
          onClose={() => {
            // Merely counts. `open` stays true, so the dialog remains and a test can go on after a
            // save.
            closed += 1;
          }}
          onSaved={(...outcome) => void taken.push(outcome)}
        />
      </ConfigProvider>,
    ),
  );
  await settle();
}
afterEach(async () => {
  // An editor that stayed mounted would bring the form of this test into the next.
  await act(async () => root.render(null));
  saved = [];
});

test('a key is all that a newcomer enters, and it survives a refused save', async () => {
  // The one stored channel belongs to the other service, so a new Ark form is expected.
  await open([channel({ protocol: 'jimeng46_cv' })]);
  assert.equal(document.activeElement, field('密钥'));
  await press('保存');
  assert.equal(saved.length, 0);

  const succeed = save;
  save = () => Promise.reject(new Error('磁盘已满，没有保存'));
  // The invisible character is removed and the blanks are trimmed, which leaves `sk-1`.
  await typeInto(field('密钥'), ' sk-\u200b1 ');
  await press('保存');
  assert.match(document.body.textContent, /磁盘已满/);
  assert.equal(closed, 0);
  save = succeed;
  await press('保存');
  const [first, again] = saved;
  // Equal ids too: a retry must not create a second channel.
  assert.deepEqual(again, first);
  assert.deepEqual([again?.api_key, again?.protocol], ['sk-1', ARK]);
  assert.ok(again?.name && again.base_url && again.model);
  // Takes the last entry and builds the expected list by running the fake save once more.
  assert.deepEqual(taken.pop(), [await save(again), again.id]);
  assert.equal(closed, 1);
});

test('the channel in use is open at once, and keeps its key when another service is chosen', async () => {
  // `mine` is expected although `older` stands last, so the place in the list doesn't decide.
  await open([BUILTIN, channel({}), channel({ id: 'older', saved_at: '2026-11-01' })]);
  assert.deepEqual([field('渠道名称').value, field('密钥').value], ['小满的账号', '']);
  // A run of mixed separators counts as one, and the empty piece after the last comma is dropped,
  // which leaves two names.
  await typeInto(field('下载域名'), 'a.example.com，, b.example.com,');
  await typeInto(field('密钥'), 'sk-2');
  await press('保存');
  assert.equal(saved[0]?.id, 'mine');
  assert.deepEqual(saved[0]?.download_hosts, ['a.example.com', 'b.example.com']);
  assert.equal(field('密钥').value, '');

  // This key must not travel to the other service: the second save has a new id and a blank
  // `api_key`.
  await typeInto(field('密钥'), 'sk-3');
  await choose('图片协议', '即梦 4.6');
  await typeInto(field('访问密钥ID'), 'AK');
  await press('保存');
  const { id, protocol, api_key, access_key_id } = saved[1] ?? {};
  assert.notEqual(id, 'mine');
  assert.deepEqual([protocol, api_key, access_key_id], ['jimeng46_cv', '', 'AK']);
});

test('the seller learns when the key that they type will not be used', async () => {
  // The first two cases differ only in the simulation, which must win over the built-in key. In
  // the third, that key is missing, so no alert may appear.
  const cases: [channels: ImageChannel[], simulated: boolean, told: RegExp | null][] = [
    [[BUILTIN], true, /不会用来制作真实图片/],
    [[BUILTIN], false, /先用软件自带的密钥/],
    [[{ ...BUILTIN, has_key: false }], false, null],
  ];
  for (const [channels, simulated, told] of cases) {
    await open(channels, simulated);
    const notice = document.querySelector('.ant-alert')?.textContent ?? null;
    if (told) assert.match(notice ?? '', told);
    else assert.equal(notice, null);
    // Gives each case a freshly mounted dialog.
    await act(async () => root.render(null));
  }
});

test('images that have stopped lead to their own channel, and to the host that it has to allow', async () => {
  // Stands second in the list, so it is the stopped id that picks it. Its own host must stay, with
  // the new one added behind it.
  const painter = channel({ id: 'painter', protocol: 'jimeng46_cv', download_hosts: ['a.example'] });
  await open([channel({}), painter], false, { id: 'painter', download_host: 'b.example' });
  assert.equal(document.activeElement, field('下载域名'));
  await press('保存');
  assert.deepEqual([saved[0]?.id, saved[0]?.download_hosts], ['painter', ['a.example', 'b.example']]);
});
