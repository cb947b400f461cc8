/*
 * Runs `sendPlanInstruction` against a fake `listingApp` and the real confirmation dialog. The
 * fake builds each product from module variables, so a test changes what the next read returns by
 * setting them, and it notes the scopes generated and the titles saved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act, createElement } from 'react';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { sendPlanInstruction } from './send-plan-instruction.ts';

const PRODUCTS = ['玻璃保鲜盒', '多规格收纳盒'].map(name => ({ id: name, preparation: { name } }) as JobView);

let reference_strategy: string;
let made: string[];
let saved: unknown[] = [];
/**
 * Set in the `tellWork` callback, which runs after the seller agrees and before anything is made.
 * The read before it therefore still sees the earlier time.
 */
let created_at: string;

Object.assign(window, {
  listingApp: {
    // Any `sop.` command gets the whole product back, with the asked id also as its name; others
    // get an empty object.
    async invoke(type: string, { id, scope, value }: { id: string; scope: string; value?: string }) {
      if (type === 'sop.preparation_plan_generate') made.push(scope);
      if (type === 'sop.preparation_plan_copy_skill') saved.push(value);
      if (!type.startsWith('sop.')) return {};
      const operation_plan = { state: '待审核方案', proposed: { title: '标题' }, created_at };
      return {
        id,
        revision: 1,
        state: 'editing',
        form: {},
        preparation: { name: id, product_reference: {}, reference_strategy, operation_plan },
      };
    },
  },
});
// Without motion the dialog needn't play its closing animation, and `agree` waits until its button
// is gone.
ConfigProvider.config({
  holderRender: dialog => createElement(ConfigProvider, { theme: { token: { motion: false } } }, dialog),
});

/** Agrees to what is asked, and returns it. */
async function agree(): Promise<string> {
  const button = () => document.querySelector<HTMLElement>('.ant-modal-confirm-btns .ant-btn-primary');
  const pause = () => act(() => new Promise(resolve => setTimeout(resolve, 5)));
  while (!button()) await pause();
  const asked = document.querySelector('.ant-modal-confirm-title')?.textContent;
  await act(async () => button()?.click());
  while (button()) await pause();
  return asked ?? '';
}

// The time goes from unset to 1, which counts as updated, then from 1 to 1, which counts as
// unchanged. The text names two products, and the question must be about the first.
test('what is made anew is what the seller has agreed to, and they hear when it is the same again', async () => {
  for (const [strategy, time, question, scope, outcome] of [
    ['optimized', '1', '更新“玻璃保鲜盒”的标题', 'title', /^已更新/],
    ['optimized', '1', '更新“玻璃保鲜盒”的标题', 'title', /没有变化/],
    // The plan was made for another way to follow the reference product. Only a whole one can take its place.
    ['mirror', '2', '生成“玻璃保鲜盒”的商品方案', 'full', /^已生成/],
  ] as const) {
    [reference_strategy, made] = [strategy, []];
    const text = '玻璃保鲜盒的标题写得像多规格收纳盒那样';
    const sent = sendPlanInstruction(text, 'title', PRODUCTS, () => {
      created_at = time;
    });
    // The dialog has to be answered before `sent` is awaited, since `sent` waits for that answer.
    assert.equal(await agree(), question);
    assert.match((await sent)?.text ?? '', outcome);
    assert.deepEqual(made, [scope]);
  }
});

// Neither message leads to a dialog or a generation. The first title has the 30 characters asked
// for and is saved as it stands; the second has 8 and is refused before saving, so `saved` still
// holds one title.
test('a title that the seller gives is taken word for word, or nothing changes', async () => {
  [reference_strategy, made, saved] = ['optimized', [], []];
  const title = '陶瓷猫碗斜口高脚护颈宠物碗家用大容量防打翻可机洗加厚耐摔款白';
  const send = (text: string) => sendPlanInstruction(text, 'title', PRODUCTS, () => {});
  assert.match((await send(`玻璃保鲜盒的标题改为“${title}”`))?.text ?? '', new RegExp(title));
  await assert.rejects(send('修改玻璃保鲜盒标题为：陶瓷猫碗斜口高脚'), /没有改动.*正好 30 个字，你写了 8 个/);
  assert.deepEqual([saved, made], [[title], []]);
});
