import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { openProduct } from '../open-product/open-products.ts';
import type { Place } from './editor.ts';
import { PlanEditorDrawer } from './index.tsx';

const policy = {
  auto_task_generation: false,
  ai_image_generation: false,
  publish_mode: 'manual_review',
  retry_policy: { max_attempts: 1 },
};

function Editor() {
  const [place, go] = useState<Place | undefined>({ part: 'publishing' });
  return <PlanEditorDrawer product={openProduct('p')} place={place} go={go} navigate={async () => true} />;
}

test('the seller decides where images come from, also while no channel can make them', async () => {
  const sent: { execution_policy?: object }[] = [];
  const proposed = { title: '收纳箱', execution_policy: policy };
  const operation_plan = { revision: 1, state: '待审核方案', proposed };
  const product = {
    ...{ id: 'p', state: 'editing', revision: 1, form: {} },
    preparation: { revision: 1, name: '收纳箱', operation_plan },
  };
  const invoke = async (type: string, payload: object) => {
    if (type === 'sop.image_status') throw new Error('整套AI图片功能尚未开放');
    if (type === 'sop.preparation_plan_policy_save') sent.push(payload);
    return type === 'stores.list' ? [] : structuredClone(product);
  };
  Object.assign(window, { listingApp: { invoke } });
  document.hasFocus = () => true;
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const click = async (text: string) => {
    const found = [...document.querySelectorAll<HTMLElement>('label, button')].find(({ textContent }) =>
      textContent.includes(text),
    );
    assert.ok(found, text);
    await act(async () => found.click());
  };
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <Editor />
      </ConfigProvider>,
    ),
  );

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
  await act(async () => root.unmount());
});
