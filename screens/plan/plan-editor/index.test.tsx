import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { typeInto } from '../../kit/test-typing.ts';
import { openProduct } from '../open-product/open-products.ts';
import type { Place } from './editor.ts';
import { PlanEditorDrawer } from './index.tsx';

const policy = {
  auto_task_generation: false,
  ai_image_generation: false,
  publish_mode: 'manual_review',
  retry_policy: { max_attempts: 1 },
};

/** A product that is only shown, with a proposed plan. */
function productWithPlan(id: string) {
  const proposed = { title: '收纳箱', execution_policy: policy };
  const operation_plan = { revision: 1, state: '待审核方案', proposed };
  return {
    ...{ id, state: 'editing', revision: 1, form: {} },
    preparation: { revision: 1, name: '收纳箱', operation_plan },
  };
}

function Editor({ id }: { id: string }) {
  const [place, go] = useState<Place | undefined>({ part: 'publishing' });
  return <PlanEditorDrawer product={openProduct(id)} place={place} go={go} navigate={async () => true} />;
}

// Otherwise, a toast would continue after its test.
mock.method(message, 'success', () => {});

document.hasFocus = () => true;
const root = createRoot(document.getElementById('root') as HTMLElement);
afterEach(() => act(async () => root.render(null)));

async function open(id: string, answers: Record<string, (payload: object) => unknown>): Promise<void> {
  const invoke = async (type: string, payload: object) => {
    if (answers[type]) return answers[type](payload);
    return type === 'stores.list' ? [] : productWithPlan(id);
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
  const found = [...document.querySelectorAll<HTMLElement>('label, button')].find(({ textContent }) =>
    textContent.includes(text),
  );
  assert.ok(found, text);
  await act(async () => found.click());
}

test('the seller decides where images come from, also while the program cannot make them', async () => {
  const sent: { execution_policy?: object }[] = [];
  await open('p', {
    'sop.image_profiles': () => [],
    'sop.image_status': () => Promise.reject(new Error('整套AI图片功能尚未开放')),
    'sop.preparation_plan_policy_save': change => {
      sent.push(change);
      return productWithPlan('p');
    },
  });
  const canSave = () => !document.querySelector('[data-action-label=保存设置]')?.matches(':disabled');
  await click('采用后自动建好任务');
  assert.match(document.body.textContent, /整套AI图片功能尚未开放/);
  assert.ok(canSave());
  await click('到商品填写页核对后发布');
  // It is what was saved, so there is nothing to save.
  assert.equal(canSave(), false);
  await click('交给制图方');
  await click('保存设置');
  const { ai_image_generation: _, ...others } = policy;
  assert.deepEqual(JSON.parse(JSON.stringify(sent[0]?.execution_policy)), others);
});

test('whoever has no image channel enters a key, and the plan uses it', async () => {
  const channels: object[] = [];
  await open('q', {
    'app.info': () => ({ image_simulation: false }),
    'sop.image_status': () => [],
    'sop.image_profiles': () => [...channels],
    'sop.image_profile_save': form => {
      channels.push({ ...form, name: '小满的账号', has_key: true });
      return [...channels];
    },
  });
  await click('采用后自动建好任务');
  await click('AI制作图片');
  await click('填写密钥');
  await typeInto(document.querySelector('input[type=password]') as HTMLInputElement, 'sk-1');
  await act(async () => document.querySelector<HTMLElement>('[type=submit]')?.click());
  await act(() => new Promise<void>(done => setTimeout(done, 20)));
  assert.match(document.querySelector('.plan-editor-form')?.textContent ?? '', /小满的账号/);
});
