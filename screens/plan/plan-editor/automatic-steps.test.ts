/*
 * Runs adopt against a real open product whose host is replaced by a fake invoke on window. Each
 * test keeps the stored product in a variable that the fake reads anew at every call, so a test
 * can change what the host answers between two adoptions. What was sent and the outcome at
 * PLAN_PLACE are then compared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PLAN_PLACE } from '../generate-plan.ts';
import { createOpenProduct } from '../open-product/index.ts';
import { adopt } from './automatic-steps.ts';
import type { Editor } from './editor.ts';

const execution_policy = {
  auto_task_generation: true,
  ai_image_generation: true,
  image_profile_id: 'own',
};
const form = { publish_date: '2027-01-05' };
const checked = { execution_ready: true, blocking_items: [], warnings: [] };
/**
 * The revisions in the preview equal those that view gives the product: 4 for the draft, 7 for the
 * preparation and 3 for the plan. The first test adopts without sending a check.
 */
const record = {
  revision: 3,
  state: '待审核方案',
  proposed: { title: '收纳箱', execution_policy },
  rule_hits: [{ id: 'h' }],
  readiness_preview: { ...checked, builder_revision: 4, preparation_revision: 7, plan_revision: 3 },
};
const view = (operation_plan: object) => {
  return { id: 'p', state: 'editing', revision: 4, form, preparation: { revision: 7, operation_plan } };
};

test('a plan is adopted as the seller sees it, and stays adopted when what follows fails', async () => {
  let stored = view(record);
  let answer = (): unknown => stored;
  const sent: object[] = [];
  const invoke = async (type: string, payload: object) => {
    // Reads are answered before anything is recorded, so sent holds only commands. The clone keeps
    // the product's state apart from the fixture.
    if (type === 'sop.get') return structuredClone(stored);
    sent.push(payload);
    return answer();
  };
  Object.assign(window, { listingApp: { invoke } });
  const product = createOpenProduct('p', async () => true);
  await product.read();
  const outcome = () => product.state().outcomes[PLAN_PLACE];
  const editor = { product } as Editor;

  await adopt(editor, true);
  // The hit h isn't confirmed yet, so adopt stops with a warning and sends nothing.
  assert.deepEqual([sent, outcome()?.text], [[], '有 1 处违禁词要确认']);
  product.keepInput({ rule_hits: { plan_revision: 3, ids: ['h'] } });
  answer = () => ({ ...stored, image_auto_start: { state: 'blocked', error: '图片渠道缺少密钥。' } });
  await adopt(editor, true);
  // The ids and revisions that product.act adds to what adopt passes. As the adoption goes on,
  // defer_production is absent from the payload.
  const shown = { id: 'p', revision: 4, preparation_revision: 7, plan_revision: 3 };
  assert.deepEqual(sent, [{ confirmed_rule_hits: ['h'], execution_policy, ...shown }]);
  // The full stop that ends the error is removed before the sentence goes on, or there would be
  // two in a row.
  assert.equal(outcome()?.text, '方案已采用，图片生产未启动：图片渠道缺少密钥。处理后请到“商品图片”开始');
  product.keepInput({ rule_hits: { plan_revision: 3, ids: ['h'] } });
  answer = () => ({ ...stored, image_auto_start: { state: 'cancelled', plan_id: 'i', profile_id: 'own' } });
  await adopt(editor, true);
  assert.match(outcome()?.text ?? '', /^方案已采用，还没有开始做图/);
  sent.pop();

  product.keepInput({ rule_hits: { plan_revision: 3, ids: ['h'] } });
  // The host stores the adopted plan and fails afterwards. Only the new read after the failure can
  // tell adopt that the plan was adopted, and it then clears the failure from PLAN_PLACE.
  answer = () => {
    stored = view({ ...record, state: '已采用方案', adopted: record.proposed, error: '还有SKU没有售价' });
    throw new Error('还有SKU没有售价');
  };
  await adopt(editor, false);
  // The progress of the listing says why.
  assert.equal(outcome(), undefined);
  assert.equal(product.state().job?.preparation.operation_plan?.state, '已采用方案');
});

test('what needs no decision is done with the adoption, and a plan that is refused then stays open', async () => {
  const sent: string[] = [];
  let items: object[] = [{ code: 'x', section: 'facts', field: '', reason: '缺少材质', user_action: '' }];
  const unchecked = { ...record, rule_hits: [], readiness_preview: null };
  // Without a publish day, adopt has to fill one in first, which causes the save.
  let stored = { ...view(unchecked), form: { publish_date: '' } };
  const answers: Record<string, (payload: { form?: typeof form }) => unknown> = {
    'sop.get': () => stored,
    'sop.preparation_save': ({ form = stored.form }) => {
      stored = { ...stored, form };
      return stored;
    },
    'sop.preparation_plan_readiness_check': () => {
      const readiness_preview = { ...record.readiness_preview, blocking_items: items };
      // The check's result is returned but not stored, so a product opened later starts unchecked
      // again.
      return { ...stored, preparation: { revision: 7, operation_plan: { ...unchecked, readiness_preview } } };
    },
    'sop.preparation_plan_adopt': () => stored,
  };
  const invoke = async (type: string, payload: object) => {
    if (type !== 'sop.get') sent.push(type.replace('sop.preparation_', ''));
    return structuredClone(answers[type]?.(payload));
  };
  Object.assign(window, { listingApp: { invoke } });
  const open = async () => {
    const product = createOpenProduct('p', async () => true);
    await product.read();
    return product;
  };
  const refused = await open();
  await adopt({ product: refused } as Editor, true);
  // The blocking item turns up only in the check, so the day is saved although the adoption is
  // refused.
  assert.deepEqual(sent, ['save', 'plan_readiness_check']);
  assert.equal(refused.state().outcomes[PLAN_PLACE]?.text, '缺少材质');

  items = [];
  await adopt({ product: await open() } as Editor, true);
  // The day was stored by the first attempt, so the second has nothing to save: it checks and then
  // adopts.
  assert.deepEqual(sent.slice(2), ['plan_readiness_check', 'plan_adopt']);
});
