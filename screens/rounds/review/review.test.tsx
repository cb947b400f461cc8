/*
 * Renders the review panel of a round in a DOM and checks what it offers and what it sends. A test
 * hands a made-up state to show, presses buttons by their labels, and then compares the page or
 * the payloads gathered in sent. The root and both arrays are shared by the tests and made anew
 * before each one, so a test sees only its own calls.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type {
  SnapshotLink,
  SnapshotOffer,
  SnapshotSkuRow,
} from '../../../contract/rounds/published-round.ts';
import type { MultiLinkPlanState } from '../../../contract/rounds/state.ts';
import { createOpenRound } from '../open-round/index.ts';
import { type TestLink, testRequest, testRound } from '../test-round.ts';
import { RoundContext } from '../use-round.ts';
import { MultiLinkReviewPanel } from './index.tsx';

let root: Root;
let sent: object[];
/** The rounds that have taken the place of the first one. */
let shown: string[];

/**
 * Answers in place of the program. Only calls of the multi-link type are recorded, and thumbnails
 * return before that, because loading a picture would otherwise upset the exact comparisons of
 * sent.
 */
async function invoke(type: string, payload: { action?: string }): Promise<unknown> {
  if (type !== 'tasks.multi_link') return type === 'sop.image_profiles' ? [] : {};
  if (payload.action === 'v2_thumbnail') return { data_url: 'data:image/png;base64,' };
  sent.push(payload);
  return payload.action === 'v2_clone_editable' ? { plan_id: 'copy', state: testRound() } : {};
}
// Set once for all tests. This works although sent is replaced before each test, since invoke
// looks the variable up at the moment of the call.
Object.assign(window, { listingApp: { invoke } });
Element.prototype.scrollIntoView = () => {};

beforeEach(() => {
  [sent, shown] = [[], []];
  root = createRoot(document.getElementById('root') as HTMLElement);
});
// Unmounting within act lets the effects clean up before the next test makes a new root on the
// same element.
afterEach(() => act(async () => root.unmount()));

async function show(state: MultiLinkPlanState): Promise<void> {
  await act(async () =>
    root.render(
      <RoundContext value={createOpenRound('plan', state)}>
        <MultiLinkReviewPanel show={round => shown.push(round.planId)} toPublish={() => {}} />
      </RoundContext>,
    ),
  );
}

/**
 * The label has to match as a whole, and the first match in document order wins. Where a label can
 * occur twice, such as in a dialog above the page, within narrows the search.
 */
function button(label: string, within: ParentNode = document): HTMLButtonElement | undefined {
  return [...within.querySelectorAll('button')].find(
    button => button.dataset.actionLabel === label || button.textContent === label,
  );
}

async function press(label: string, within?: ParentNode): Promise<void> {
  const found = button(label, within);
  assert.ok(found, label);
  // The async form of act also waits for the state updates that follow the answer of invoke.
  await act(async () => found.click());
}

test('an image whose answer was lost can only be asked for, and is paid again only after a question', async () => {
  await show(testRound([{ missing: { 1: { state: 'unknown' }, 2: { state: 'not_found' } } }]));
  assert.equal(button('重画图片1'), undefined);
  await press('查询图片1');
  await press('再画一张图片2');
  const dialog = document.querySelector('.ant-modal-confirm') as HTMLElement;
  // Only the query has gone out so far: the second press has opened the dialog and sent nothing.
  assert.equal(sent.length, 1);
  assert.match(dialog.textContent, /图片2.*再收一次/);
  await press('再画一张', dialog);
  const image = { action: 'v2_image', plan_id: 'plan', link_id: 'link-1' };
  // The comparison is strict, so the query must not carry again, and the redraw must.
  assert.deepEqual(sent, [
    { ...image, operation: 'query_origin', slot_id: 'image-1' },
    { ...image, operation: 'redraw', slot_id: 'image-2', again: true },
  ]);
});

test('each new image is decided by itself, and one whose outcome is unknown is not given up', async () => {
  // The first image has a version that can be adopted. The second has none, as its request ended
  // without a known outcome.
  const images = [
    { slot_id: 'image-1', version_id: 'new', request: testRequest() },
    { slot_id: 'image-2', version_id: '', request: testRequest({ state: 'unknown' }) },
  ];
  await show(testRound([{}], { manual_changes: { 'link-1': { images } } }));
  const [made, lost] = document.querySelectorAll('.round-change');
  // Asking is the only button here, so the seller can neither adopt nor drop this image.
  assert.deepEqual(
    [...(lost as Element).querySelectorAll('.controls button')].map(({ textContent }) => textContent),
    ['查询'],
  );
  await press('保存并采用', made);
  assert.deepEqual(sent, [
    {
      action: 'v2_manual_changes',
      plan_id: 'plan',
      link_id: 'link-1',
      component: 'images',
      operation: 'save_and_adopt',
      slot_id: 'image-1',
    },
  ]);
});

test('an image that a busy service has refused is only said to come by itself when it will', async () => {
  const missing = { 1: { state: 'generating', error: '服务繁忙' } } as const;
  // All three links have the same image state and error. Only the scheduler and the switch differ,
  // and just the first link is both running and switched on.
  const links: TestLink[] = [{ flow: 'running' }, { flow: 'paused' }, { flow: 'running', active: false }];
  await show(testRound(links.map(link => ({ ...link, missing }))));
  const places = document.querySelectorAll('.round-images [data-state=generating]');
  assert.deepEqual(
    [...places].map(({ textContent }) => textContent),
    ['稍后自动重试', '等待', '等待'],
  );
});

test('a frozen round shows what it publishes, each SKU with its own image, and can only be copied', async () => {
  const row = (id: string, ...offers: SnapshotOffer[]): SnapshotSkuRow => ({
    id,
    code: id,
    source_sku_code: '',
    offers,
    original_value1: '奶白',
    original_value2: '',
    value1: `奶白 ${id}`,
    value2: '',
  });
  // Every row has this offer, while k1 also has one of its own for ST01. The page therefore names
  // the stores for k1 but puts the price of k2 straight after its code.
  const usual = { stores: ['ST02'], price: 39.9, stock: 5 };
  // Index 0 gives k2 and index 9 gives k11, which makes 11 rows together with k1.
  const others = Array.from({ length: 10 }, (_, index) => row(`k${index + 2}`, usual));
  const media = { kind: 'sku', name: '', sha256: '' } as const;
  const link: SnapshotLink = {
    link_id: 'link-1',
    display_index: 1,
    title: '标题1',
    attributes: [],
    publish_product: {},
    images: [{ slot_id: 'image-1', version_id: 'version-1' }],
    sku_rows: [row('k1', { stores: ['ST01'], price: 25, stock: 5 }, usual), ...others],
    media: [{ ...media, certificates: [], sku_ids: ['k11'], source_path: 'eleventh', order: 1 }],
  };
  await show(testRound([{}], { frozen: true, snapshot: { links: [link], count: 11 } }));
  const shownText = document.body.textContent;
  assert.match(shownText, /奶白 → 奶白 k1编码 k1 · ST01：25.00 元 · 库存 5；ST02：39.90 元 · 库存 5/);
  assert.match(shownText, /奶白 k2编码 k2 · 39.90 元/);
  await press('查看全部 11 个SKU');
  const rows = [...document.querySelectorAll('.published-skus tbody tr')];
  // Gives the positions, counted from 1, of the rows with an image. The only medium belongs to
  // k11, so an image matched by its place in the list instead of by sku_ids would turn up in row
  // 1.
  assert.deepEqual(
    rows.flatMap((row, index) => (row.querySelector('img') ? index + 1 : [])),
    [11],
  );
  for (const label of ['换标题', '停用', '重画图片1', '去上架'])
    assert.equal(button(label), undefined, label);
  await press('复制后修改');
  // This id comes from the answer of invoke to v2_clone_editable, so the panel has passed on the
  // copy and not the round it was given.
  assert.deepEqual(shown, ['copy']);
});
