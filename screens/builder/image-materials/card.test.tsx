/*
 * Drives the image card through its page: ordering, switching off, choosing a folder, and making
 * images with paid channels. The window's invoke is replaced by a stub that records each builder
 * call in sent and answers from answers, or throws while refusal is set. These variables are
 * shared, so each test resets what it needs. The first three tests use one mounted card and have
 * to run in order; the others mount their own through openTool.
 */
import assert from 'node:assert/strict';
import { after, type TestContext, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { BUILTIN_IMAGE_PROFILE } from '../../../contract/images/channels.ts';
import {
  KEY_REFUSED,
  NOT_GIVEN_OUT,
  QUOTA_USED_UP,
  SERVICE_BUSY,
} from '../../../contract/images/single-image.ts';
import type { AssetCategory, Draft } from '../../../contract/listings/drafts.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import type { DraftEditor } from '../draft-editor/index.ts';
import { listingImages } from '../image-tool/index.ts';
import { ImageMaterialsCard } from './index.ts';

const root = createRoot(document.getElementById('root') as HTMLElement);
after(() => act(async () => root.unmount()));

const asset = (id: string, category: AssetCategory) => ({ id, name: id, category, file: id, sha256: '' });
/**
 * The main images are a, b and c. The detail image x stands between them to show that it stays out
 * of their order.
 */
const draft = testDraft({
  assets: [asset('a', 'main'), asset('x', 'detail'), asset('b', 'main'), asset('c', 'main')],
});

const sent: [type: string, payload: unknown][] = [];
let refusal = '';
const answers: Record<string, unknown> = {};
/**
 * The call is recorded before a refusal is thrown, so sent also holds the calls that failed.
 */
const invoke = async (type: string, payload: unknown) => {
  if (type.startsWith('builder.')) sent.push([type, payload]);
  if (refusal) throw new Error(refusal);
  return answers[type] ?? null;
};
Object.assign(window, { listingApp: { invoke } });

/**
 * What the editor stub hands to actions. openTool replaces it whenever it shows another draft.
 */
let stored = draft;
/** The draft was saved after it was shown, so the action gets a newer revision. */
const run: DraftEditor['runBuilderAction'] = async <R,>(
  task: (draft: Draft, shown: Draft) => R | Promise<R>,
): Promise<Awaited<R>> => await task({ ...stored, revision: 7 }, stored);
/**
 * acceptBuilderItem does nothing, so an answer doesn't change the draft that the card is given.
 */
const editor = {
  runBuilderAction: run,
  acceptBuilderItem() {},
  forgetLeftOut() {},
  async followStored() {},
};

const card = (id: string) => document.querySelector(`[data-image-id="${id}"]`) as HTMLElement;
/**
 * Finds the button by its exact text within one image's card. A button that isn't there is not
 * clicked, so a test has to check the effect.
 */
const press = (id: string, label: string) => {
  const button = [...card(id).querySelectorAll('button')].find(({ textContent }) => textContent === label);
  return act(async () => button?.click());
};
const drag = async (moved: string, onto: string) => {
  // Sends a plain bubbling event, which React's listener at the root can receive, and tells
  // whether a handler has prevented the default.
  const fire = async (target: HTMLElement, type: string) => {
    const event = new window.Event(type, { bubbles: true, cancelable: true });
    await act(async () => target.dispatchEvent(event));
    return event.defaultPrevented;
  };
  await fire(card(moved), 'dragstart');
  // Without both of these, the browser doesn't allow the drop.
  const accepted = [await fire(card(onto), 'dragenter'), await fire(card(onto), 'dragover')];
  if (accepted.every(Boolean)) await fire(card(onto), 'drop');
};

test('a moved image takes the place of the other one, by button and by dragging', async () => {
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <ImageMaterialsCard item={draft} editable editor={editor} />
      </ConfigProvider>,
    ),
  );
  // The preview stays open for the next test, which needs it.
  await act(async () => document.querySelector<HTMLElement>('[aria-label="预览主图"]')?.click());

  // The shown draft never changes here, so each move starts from abc. Dragging c onto a puts it
  // first and gives cab; dragging a onto c puts it last and gives bca.
  const moves: [move: () => Promise<void>, order: string][] = [
    [() => press('b', '前移'), 'bac'],
    [() => press('b', '后移'), 'acb'],
    [() => drag('c', 'a'), 'cab'],
    [() => drag('a', 'c'), 'bca'],
  ];
  for (const [move, order] of moves) {
    await move();
    // Taking all entries out of sent leaves it empty for the next move. Revision 7 comes from the
    // run stub and not from the draft that is shown.
    assert.deepEqual(sent.splice(0), [
      ['builder.reorder_images', { id: 'd1', revision: 7, order: [...order] }],
    ]);
  }
  // The first image can't move forward, and an image dropped on itself stays, so neither may send
  // anything.
  await press('a', '前移');
  await drag('b', 'b');
  assert.deepEqual(sent, []);
});

test('a failure in the open preview is shown above it', async t => {
  // The mock belongs to this test's context and is undone when the test ends.
  const said = t.mock.method(message, 'error', () => undefined);
  refusal = '图片正在使用';
  await press('a', '停用');
  assert.match(String(said.mock.calls[0]?.arguments[0]), /图片正在使用/);
});

test('a folder replaces images without a question only when they come from a folder, too', async () => {
  refusal = '';
  answers['builder.pick_folder'] = draft;
  sent.length = 0;
  // Takes a selector instead of an image id, since the confirm dialog is outside the image cards.
  // The short wait lets timers run before the next check.
  const press = (button: string) =>
    act(async () => {
      document.querySelector<HTMLElement>(button)?.click();
      await new Promise(done => setTimeout(done, 5));
    });
  const choose = '[data-action-label="选择商品文件夹"]';
  const chosen = () => sent.filter(([type]) => type === 'builder.pick_folder').length;
  await press(choose);
  // The first choice only opens the question. The folder is picked once that is confirmed, and the
  // second choice then goes through without asking.
  assert.equal(chosen(), 0);
  await press('.ant-modal-confirm [data-ui-role=primary]');
  assert.equal(chosen(), 1);
  await press(choose);
  assert.equal(chosen(), 2);
});

/**
 * The card from the first test stays mounted, so the newest tool is the last one on the page.
 */
const tool = () => [...document.querySelectorAll<HTMLElement>('.image-tool')].at(-1);
const click = (label: string) =>
  act(async () => tool()?.querySelector<HTMLElement>(`[data-action-label="${label}"]`)?.click());
const channel = { protocol: 'ark_seedream_5_flash', has_key: true, price_note: '0.20 元/张' };
const order = { id: 'd1', revision: 7, scene: 'white_bg_product', category: 'main' };
/**
 * The draft after an image was made. The new one is appended to a, b and c, so it is the fourth
 * main image.
 */
const made = { ...draft, revision: 9, assets: [...draft.assets, asset('new', 'main')] };

/** Shows the card of a listing for which images can be made from these channels. */
async function openTool(t: TestContext, channels: object[], giveTitle?: () => void): Promise<void> {
  refusal = '';
  answers['sop.image_profiles'] = channels;
  answers['builder.ai_image'] = { ...made, ai_asset: 'new' };
  const page = createRoot(document.body.appendChild(document.createElement('div')));
  t.after(() => act(async () => page.unmount()));
  const show = (item: Draft) => {
    stored = item;
    // Stands in for following the stored draft: the card is shown again with the new image in it.
    const followStored = async () => show(made);
    page.render(
      <ImageMaterialsCard item={item} giveTitle={giveTitle} editable editor={{ ...editor, followStored }} />,
    );
  };
  await act(async () => {
    // The tests use the same draft id, and listingImages is shared between them, so what an
    // earlier test left for this id is dismissed first.
    listingImages.dismiss(draft.id);
    // The channels are only read while the window has the focus.
    document.querySelector<HTMLElement>('button')?.focus();
    show(draft);
  });
  const openers = document.querySelectorAll<HTMLElement>('[data-action-label="AI制作一张图片"]');
  await act(async () => [...openers].at(-1)?.click());
  // Drops the calls made while opening, so that a test sees only its own.
  sent.length = 0;
}

test('the channel that is named beside the button makes the image, which can then be the first one', async t => {
  await openTool(t, [
    { ...channel, id: 'older', name: '旧账号', saved_at: '2026-01-01' },
    { ...channel, id: 'newer', name: '新账号', saved_at: '2026-02-01' },
  ]);
  assert.match(tool()?.textContent ?? '', /新账号.*0\.20 元.*分钟/);
  await click('生成图片');
  assert.match(tool()?.textContent ?? '', /新图片已放进主图第 4 张/);
  await click('设为首图');
  // Previews are left out, since only the order and the move matter. The profile is the channel
  // saved last, although it comes second in the list.
  assert.deepEqual(
    sent.filter(([type]) => type !== 'builder.preview'),
    [
      ['builder.ai_image', { ...order, profile_id: 'newer' }],
      ['builder.reorder_images', { id: 'd1', revision: 7, order: ['new', 'a', 'b', 'c'] }],
    ],
  );
});

test('when the built-in channel makes no image, the seller can pay for it themselves', async t => {
  const builtin = { ...channel, id: BUILTIN_IMAGE_PROFILE, name: '' };
  for (const reason of [KEY_REFUSED, QUOTA_USED_UP, SERVICE_BUSY]) {
    await openTool(t, [builtin, { ...channel, id: 'own', name: '我的账号' }]);
    // Set only now, because openTool clears the refusal and its own calls have to succeed.
    refusal = reason;
    await click('生成图片');
    refusal = '';
    assert.match(tool()?.textContent ?? '', /由软件自带的密钥付费.*也可以由你的“我的账号”付费 · 0\.20 元/);
    await click('用自己的密钥制作');
    // Payloads without a profile drop out, which leaves the payers in the order in which they were
    // asked. The second one is asked only after the seller's click.
    const payers = sent.map(([, payload]) => Object(payload).profile_id).filter(Boolean);
    assert.deepEqual(payers, [BUILTIN_IMAGE_PROFILE, 'own']);
  }
});

test('a paid image that the service does not give out is fetched first, and made anew only in second place', async t => {
  await openTool(t, [{ ...channel, id: 'own', name: '我的账号' }]);
  refusal = NOT_GIVEN_OUT;
  await click('生成图片');
  // The pattern ends with both buttons, so fetching has to stand before making the image anew.
  assert.match(tool()?.textContent ?? '', /取回不会再扣费.*取回图片重新制作$/);
  refusal = '';
  await click('取回图片');
  const orders = sent.filter(([type]) => type === 'builder.ai_image');
  // Fetching sends the very same order a second time, with the same profile and revision.
  assert.deepEqual(orders[1], orders[0]);
});

test('a poster without a title is not ordered, and its button leads to the title', async t => {
  let led = 0;
  await openTool(t, [{ ...channel, id: 'own', name: '我的账号' }], () => {
    led += 1;
  });
  // Picks the scene directly in the shared store. The draft has no title, so the tool offers the
  // button that leads there in place of the one that orders.
  await act(async () => listingImages.choose(draft.id, { scene: 'marketing_poster' }));
  await click('填写标题');
  assert.match(tool()?.textContent ?? '', /海报上要写商品名称/);
  assert.equal(led, 1);
  // Neither choosing the scene nor the click may have ordered an image.
  assert.deepEqual(
    sent.filter(([type]) => type === 'builder.ai_image'),
    [],
  );
});
