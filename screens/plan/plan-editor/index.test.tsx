/*
 * Mounts the real drawer, clicks through it as a seller would, and checks the text on screen and
 * the payloads that it sends. Each test passes `open` a table of answers keyed by call type.
 * `open` installs them as `window.listingApp` before rendering, so that the first read already
 * finds them. All tests share one React root and one document, so what one test renders has to be
 * gone before the next begins. Variables such as `stored` play the backend's memory: a save
 * changes them, and later reads return the change.
 */
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import type { ExecutionPolicy } from '../../../contract/products/plan.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { openProduct } from '../open-product/open-products.ts';
import type { Place } from './editor.ts';
import { PlanEditorDrawer } from './index.tsx';

/**
 * The first test expects exactly this policy back with `auto_task_generation` turned on, so a save
 * that dropped or changed another choice would fail there.
 */
const policy = {
  auto_task_generation: false,
  ai_image_generation: false,
  publish_mode: 'manual_review',
  retry_policy: { max_attempts: 1 },
};

/** A product that is only shown, with a proposed plan. */
function productWithPlan(id: string, execution_policy: object, images: object = {}) {
  // `images` is spread into the plan itself, so it can also carry fields that stand beside the
  // images, such as `image_system_version`.
  const proposed = { title: '收纳箱', execution_policy, ...images };
  const operation_plan = { revision: 1, state: '待审核方案', proposed };
  return {
    id,
    state: 'editing',
    revision: 1,
    form: {},
    preparation: { revision: 1, name: '收纳箱', operation_plan },
  };
}

/**
 * Keeps the open place as a page would. The state setter serves as `go`, so `go()` without a place
 * sets undefined and closes the drawer.
 */
function Editor({ id }: { id: string }) {
  const [place, go] = useState<Place | undefined>({ part: 'check' });
  return <PlanEditorDrawer product={openProduct(id)} place={place} go={go} navigate={async () => true} />;
}

// Otherwise, a toast would continue after its test.
mock.method(message, 'success', () => {});

document.hasFocus = () => true;
const root = createRoot(document.getElementById('root') as HTMLElement);
// Unmounting runs the drawer's effect cleanup, which ends its polling. Otherwise it could go on
// reading during the next test.
afterEach(() => act(async () => root.render(null)));

async function open(id: string, answers: Record<string, (payload: object) => unknown>): Promise<void> {
  // Being async, it turns an answer that throws into a rejected promise. That is how a test makes
  // a save fail.
  const invoke = async (type: string, payload: object) => {
    // A test's own answer comes first. Without one, 'stores.list' gets an empty list and any other
    // call gets the product of 'sop.get'.
    const answer = answers[type] ?? (type === 'stores.list' ? () => [] : answers['sop.get']);
    return answer?.(payload);
  };
  Object.assign(window, { listingApp: { invoke } });
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <Editor id={id} />
      </ConfigProvider>,
    ),
  );
}

async function click(text: string): Promise<void> {
  // Searches the whole document, because the drawer is rendered outside the root element. The
  // first label or button that contains the text wins, so the text has to be specific enough.
  const found = [...document.querySelectorAll<HTMLElement>('label, button')].find(({ textContent }) =>
    textContent.includes(text),
  );
  assert.ok(found, text);
  await act(async () => found.click());
}

test('how a plan gets to its stores is saved with each choice, and a failure can be repeated', async () => {
  const sent: { execution_policy?: object }[] = [];
  let stored: object = policy;
  await open('p', {
    'sop.get': () => productWithPlan('p', stored),
    'sop.image_profiles': () => [],
    'sop.preparation_plan_policy_save': change => {
      // The change is recorded before the throw, so a length of 1 marks the first attempt.
      // `stored` changes only on the second one.
      sent.push(change);
      if (sent.length === 1) throw new Error('磁盘已满');
      stored = (change as { execution_policy: object }).execution_policy;
      return productWithPlan('p', stored);
    },
  });
  await click('采用后自动建好任务');
  assert.match(document.body.textContent, /没有保存/);
  await click('再保存一次');
  assert.match(document.body.textContent, /已保存/);
  // The images stay those that the seller adds by hand.
  assert.deepEqual(JSON.parse(JSON.stringify(stored)), { ...policy, auto_task_generation: true });
});

test('whoever has no image channel enters a key, and the plan uses it', async () => {
  const channels: object[] = [];
  let stored: ExecutionPolicy = {
    auto_task_generation: true,
    ai_image_generation: true,
  };
  await open('q', {
    'sop.get': () => productWithPlan('q', stored),
    'app.info': () => ({ image_simulation: false }),
    'sop.image_profiles': () => [...channels],
    'sop.image_profile_save': form => {
      // The channel joins the list that 'sop.image_profiles' copies, so a later read finds it as
      // well.
      channels.push({ ...form, name: '小满的账号', has_key: true });
      return [...channels];
    },
    'sop.preparation_plan_policy_save': change => {
      stored = (change as { execution_policy: ExecutionPolicy }).execution_policy;
      return productWithPlan('q', stored);
    },
  });
  await click('填写密钥');
  await typeInto(document.querySelector('input[type=password]') as HTMLInputElement, 'sk-1');
  await act(async () => document.querySelector<HTMLElement>('[type=submit]')?.click());
  // The submit leads to two saves, first the channel and then the plan's policy. The short real
  // wait lets both finish before the checks.
  await act(() => new Promise<void>(done => setTimeout(done, 20)));
  assert.match(document.querySelector('.plan-editor-fields')?.textContent ?? '', /小满的账号/);
  // `stored` began without an `image_profile_id`, so a value here can only come from the policy
  // save.
  assert.ok(stored.image_profile_id);
});

/** A detail image that is drawn here, with what is behind the product. */
const detail = (mode: string) => ({
  id: 'd',
  kind: 'detail',
  order: 1,
  copy: '',
  scene: '',
  sku_ids: [],
  reference_ids: [],
  fact_ids: [],
  image_type: 'typed_detail',
  recipe: { detail_type: 'D3', visual: { mode } },
});

test('the images of a first plan can only be chosen in a new one', async () => {
  for (const [version, offered, missing] of [
    [2, '重新生成方案', '保存类型化详情计划'],
    [undefined, '保存类型化详情计划', '重新生成方案'],
  ] as const) {
    // Each pass has its own id, 'images-2' and 'images-undefined', so that neither works on the
    // product of the other.
    const id = `images-${version}`;
    const images = { images: [detail('local')], image_system_version: 1, image_content_version: version };
    await open(id, { 'sop.get': () => productWithPlan(id, policy, images), 'sop.image_profiles': () => [] });
    await click('图片规划');
    // Reads only the open part, because the drawer's header has step buttons of its own.
    const text = document.querySelector('.plan-editor-part')?.textContent ?? '';
    assert.deepEqual([text.includes(offered), text.includes(missing)], [true, false], id);
    // `afterEach` runs once for the whole test, so each pass has to close its own drawer.
    await act(async () => root.render(null));
  }
});

test('a channel that only paints parts is offered for images that are drawn here with them', async () => {
  const jimeng = { id: 'j', name: '我的即梦', protocol: 'jimeng46_cv', model: 'jimeng', has_key: true };
  // The plan names this channel in both passes, so the different results come from
  // `image_system_version` alone.
  const wish = { auto_task_generation: true, ai_image_generation: true, image_profile_id: 'j' };
  for (const [images, isOffered] of [
    [{ images: [detail('ai_background')], image_system_version: 1 }, true],
    [{ images: [detail('ai_background')], image_system_version: 2 }, false],
  ] as const) {
    const id = `channel-${isOffered}`;
    await open(id, {
      'sop.get': () => productWithPlan(id, wish, images),
      'sop.image_profiles': () => [jimeng],
    });
    const text = document.querySelector('.plan-editor-fields')?.textContent ?? '';
    assert.equal(text.includes('我的即梦'), isOffered);
    await act(async () => root.render(null));
  }
});

test('when the store could not be read, an adopted plan asks for certificates before anything else is confirmed', async () => {
  const issues = ['options', 'qualification'].map(field => ({ field, message: field }));
  const adopted_version = { id: 'v', revision: 1 };
  const plan = { title: '收纳箱' };
  const operation_plan = { revision: 1, state: '已采用方案', proposed: plan, adopted: plan, adopted_version };
  const form = { store_id: 's', category1: '家居', category2: '收纳', category3: '收纳箱', spec1: '规格' };
  let qualification = { status: 'unknown', source: '' };
  // Built anew for each read, so that it carries the current `qualification`.
  const product = () => ({
    id: 'unread',
    state: 'editing',
    revision: 1,
    form,
    preparation: {
      revision: 1,
      name: '收纳箱',
      operation_plan,
      issues,
      qualification,
      options: { error: '页面打不开' },
      platform_qualification: { status: 'untrusted', issues: [] },
    },
  });
  // False only while the button is there and disabled.
  const canConfirm = () =>
    !document.querySelector('[data-action-label="自己确认"]')?.hasAttribute('disabled');
  await open('unread', { 'sop.get': product });
  assert.match(document.body.textContent, /这个类目需要资质吗？/);
  assert.equal(canConfirm(), false);

  qualification = { status: 'not_applicable', source: '卖家确认' };
  // Reads the product that the drawer shows, found by its id. This brings in the new qualification
  // without waiting for the next poll.
  await act(() => openProduct('unread').read());
  assert.equal(canConfirm(), true);
});
