/*
 * Renders the notice for plans that have stopped and checks its text, its button and the image
 * that the button opens. The plans go through the real derivation of the view, so the notice and
 * the counts are tested together. Within a test the same root is used again, and each render
 * replaces the notice before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { ConnectorPlanView } from '../../../../contract/images/making.ts';
import { FETCHED_LATER } from '../../../../contract/recognized-messages.ts';
import { deriveImagePlanView } from './status-of-all-images.ts';
import { StoppedNotice } from './stopped-notice.tsx';

const slot = { production: { method: 'provider_full_generation' }, quality_retries: 0, review: null };
const asset = {};
const passed = { ...slot, asset, state: 'completed' };
/**
 * A failed review with its two repeats used up. With repeats left, the image would be waiting to
 * be made again and not count as failed.
 */
const failed = { ...slot, asset, review: { passed: false }, quality_retries: 2 };
const unsettled = { call_id: 'call' };
/**
 * The call is still unsettled here, which lets the notice find the image even where its state
 * label wouldn't.
 */
const open = (state: string) => ({ ...slot, state, unsettled });
/** An image that waits for what is painted for it. */
const drawnWith = (part: object) => {
  // The id comes before the spread, so the part is called 'part' unless a case names it. It has no
  // number of its own and is reported under that of the image it is painted for.
  const production = { method: 'local_detail_template' };
  return { ...slot, id: 'drawn', state: 'queued', production, detail_visual: { id: 'part', ...part } };
};

test('the seller reads what has stopped the images, and gets a button only where it helps', async () => {
  const root = createRoot(document.getElementById('root') as HTMLElement);
  // Built like an error of the image service, so the cases also cover what is cut off before the
  // seller reads it.
  const refused = (reason: string) => ({ state: 'paused', error: `Seedream HTTP 403 Reason：${reason}` });
  // Title and description follow each other without a space in the page's text. A pattern such as
  // /停了下来账号已欠费/ therefore spans both, and shows that nothing is left in between. An empty button
  // text means that there must be no button.
  const cases: [plan: object, text: RegExp, button: string][] = [
    [refused('密钥被拒绝，请更换密钥'), /密钥被拒绝，请更换密钥/, '更换密钥'],
    // Another key wouldn't pay the bill.
    [refused('密钥被拒绝：账号已欠费，请到火山方舟充值'), /停了下来账号已欠费/, ''],
    [{ state: 'paused', error: '请把它加到图片渠道的下载域名里' }, /下载域名/, '设置渠道'],
    [
      { state: 'paused', error: '没有这张图片', slots: [{ ...open('received'), error: '没有这张图片' }] },
      /没有这张图片/,
      '去处理',
    ],
    [
      { state: 'paused', error: FETCHED_LATER, slots: [{ ...open('received'), error: FETCHED_LATER }] },
      /继续取回/,
      '',
    ],
    [{ state: 'uncertain', slots: [passed, open('submitting')] }, /第 2 张可能已经扣费/, '去核对'],
    [{ state: 'uncertain', slots: [passed, { ...open('qa_unknown'), asset }] }, /第 2 张的检查/, '去核对'],
    [{ state: 'uncertain', slots: [passed, drawnWith(open('submitting'))] }, /第 2 张可能已经扣费/, '去核对'],
    [{ state: 'uncertain', unsettled }, /整套图片的检查/, '允许再检查'],
    [
      { state: 'manual_review', set_qa: { issues: ['底色不一样'] }, unsettled },
      /整套没有通过检查底色不一样/,
      '允许再检查',
    ],
    [
      { state: 'manual_review', slots: [passed, open('expired')], error: '第 2 张：比例不符' },
      /1 成功 · 1 未通过第 2 张：比例不符/,
      '去处理',
    ],
    [{ state: 'manual_review', slots: [passed, failed] }, /第 2 张已重做 2 次/, '去处理'],
    [
      { state: 'manual_review', slots: [failed, passed, failed, failed, failed] },
      /第 1、3至5 张已重做 2 次/,
      '去处理',
    ],
  ];
  for (const [changes, text, button] of cases) {
    await act(async () => root.render(noticeOf(changes)));
    assert.match(document.body.textContent, text);
    assert.equal(shownButton()?.textContent?.trim() ?? '', button);
  }
  // Takes the last notice off the page, which the next test searches as well.
  await act(async () => root.unmount());
});

test('the button opens the image that the notice names', async () => {
  const root = createRoot(document.getElementById('root') as HTMLElement);
  // The expired image comes first and has an open call too. The notice must still choose the
  // second, whose check nobody knows the end of.
  const slots = [
    { id: 'useless', ...open('expired') },
    { id: 'unchecked', ...open('qa_unknown'), asset },
  ];
  const opened: string[] = [];
  await act(async () => root.render(noticeOf({ state: 'uncertain', slots }, id => opened.push(id))));
  await act(async () => shownButton()?.click());
  assert.match(document.body.textContent, /第 2 张的检查/);
  // The text speaks of image 2, but the button has to open the painted part, since the open call
  // belongs to that and not to the image around it.
  const painted = { state: 'uncertain', slots: [passed, drawnWith(open('submitting'))] };
  await act(async () => root.render(noticeOf(painted, id => opened.push(id))));
  await act(async () => shownButton()?.click());
  assert.deepEqual(opened, ['unchecked', 'part']);
  await act(async () => root.unmount());
});

/**
 * Fills in what the notice and the derivation read. The changes are spread last, so a case can
 * replace any of it, including the single passed image.
 */
function noticeOf(changes: object, openImage: (id: string) => void = () => {}) {
  const usual = {
    profile: { id: 'own' },
    error: '',
    slots: [passed],
    readiness_blockers: [],
    failure_reasons: [],
  };
  const plan = { ...usual, generation_ready: true, ...changes } as unknown as ConnectorPlanView;
  return (
    <StoppedNotice
      plan={plan}
      view={deriveImagePlanView(plan)}
      isOutdated={false}
      navigate={async () => true}
      open={openImage}
      reviewSet={async () => {}}
    />
  );
}

function shownButton(): HTMLButtonElement | null {
  // Looks inside the alert only, so that a button elsewhere on the page, such as in a dialog,
  // isn't taken for the notice's own.
  return document.querySelector('.ant-alert button');
}
