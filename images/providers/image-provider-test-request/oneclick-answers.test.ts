/*
 * Puts products with awkward texts about their use through the simulated planning, and checks the
 * plans with the same rules that `validatePlan` and `copyIssues` hold for one-click images.
 * `planFor` builds the question and unpacks the answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { config } from '../../oneclick/config.ts';
import { validatePlan } from '../../oneclick/plan-rules.ts';
import type { OneclickInput } from '../../oneclick/product-input.ts';
import { copyIssues } from '../../oneclick/text-rules.ts';
import { answerOneclick } from './oneclick-answers.ts';

async function planFor(product: object): Promise<unknown> {
  // The instructions have to begin with `plan_prompt`, because `answerOneclick` tells the kind of
  // work by it. `read` is only used for reading images.
  const messages = [
    { role: 'system', content: `${config.plan_prompt}\n[]` },
    { role: 'user', content: JSON.stringify(product) },
  ];
  const answer = await answerOneclick({ messages, settings: config, read: async () => [] });
  return JSON.parse((answer as { choices: [{ message: { content: string } }] }).choices[0].message.content);
}

test('whatever a product is used for, its simulated plan keeps all rules', async () => {
  const uses = [
    '厨房、浴室',
    '“礼品”\n送人',
    '没有安装条件的出租屋',
    '固定、收纳、排插',
    '厨 房',
    ['使用', '露营🏕️'],
    '1.首次使用先充满电，再把头带套在头上调好松紧',
  ];
  for (const [index, value] of uses.entries()) {
    const sku = (place: number) => ({ id: `sku-${place}`, source_specification: '', value1: '', value2: '' });
    const facts = [
      { id: 'material', field: '材质', value: '硅胶' },
      { id: 'use', field: '适用场景', value },
    ];
    // Odd places in the list get 40 SKUs and even ones a single SKU, so both small and large
    // products occur.
    const skus = Array.from({ length: index % 2 ? 40 : 1 }, (_, place) => sku(place));
    const input = { facts, form: { skus }, image_intake: { relations: {} } } as unknown as OneclickInput;
    const { slots } = validatePlan(await planFor(input), input);
    assert.deepEqual(copyIssues(slots, input, { forbiddenIn: () => '' }), []);
  }
});
