import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { MarketingTask } from '../../../contract/marketing.ts';
import { followedState } from '../../kit/followed-state.ts';
import type { MarketingState, OpenMarketingPlan } from '../open-plan.ts';
import { OpenPlanContext } from '../open-plan-context.ts';
import { MarketingTaskList } from './index.tsx';

/**
 * Being executed and not submitted, so it puts the list on its quick pace.
 */
const TASK: MarketingTask = {
  id: 'MT-1',
  plan_id: 'p',
  plan_name: '元旦限时购',
  source: '本机方案',
  status: '执行中',
  revision: 3,
  check: { valid: true, errors: [], warnings: [], complete: true, message: '', reason: '' },
  stores: [{ store_id: 'a', store_name: '暖屿家居', count: 2, status: '执行中', message: '' }],
  product_results: [{ product_id: '123', status: '待执行', error: '' }],
  execution_id: 'RUN-1',
  execution_ref: 'RUN-1',
  execution_error: '',
  submitted: false,
  submit_intent: false,
  observation: null,
};
/**
 * The store's message equals `execution_error`, so the text is expected at the store and not in an
 * alert. The observation carries a token that must not reach the page.
 */
const UNCLEAR: MarketingTask = {
  ...TASK,
  status: '待核验',
  submit_intent: true,
  execution_error: '提交后店铺没有答复',
  stores: [{ ...TASK.stores[0], status: '待核验', message: '提交后店铺没有答复' } as never],
  observation: { 页面: '营销活动报名', access_token: 'abcdef123' },
};
/** What a seller's own program may tell. */
const SHORT = { id: 'MT-0', plan_name: '旧方案', status: '失败', execution_error: '平台没有打开报名页' };

test('a task stands open after the hand-over, is followed to its end, and never shows a secret', async () => {
  // Only setInterval is mocked. setImmediate has to stay real, because `settle` waits for it.
  mock.timers.enable({ apis: ['setInterval'] });
  mock.method(document, 'hasFocus', () => true);
  let tasks = [SHORT as MarketingTask];
  let reads = 0;
  const plan = followedState({ work: '', task: null } as MarketingState);
  const readTasks = async () => {
    reads += 1;
    // A copy, so that each read yields new objects, as a real answer would.
    return structuredClone(tasks);
  };
  const text = (selector = '#root') => document.querySelector(selector)?.textContent ?? '';
  // Lets one real turn of the event loop go by inside act, so that pending reads resolve and React
  // renders them.
  const settle = () => act(() => new Promise<void>(done => setImmediate(done)));
  const pass = async (ms: number) => {
    await act(async () => mock.timers.tick(ms));
    await settle();
  };
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () =>
    root.render(
      <OpenPlanContext value={{ ...plan, readTasks } as unknown as OpenMarketingPlan}>
        <MarketingTaskList />
      </OpenPlanContext>,
    ),
  );
  await settle();
  await pass(4000);
  // Four seconds are less than the slow pace of 15, so there was only the first read.
  assert.equal(reads, 1);
  await act(async () => document.querySelector<HTMLElement>('.ant-table-row-expand-icon')?.click());
  assert.match(text('.marketing-task'), /MT-0.*平台没有打开报名页.*尚未提交/);

  // The list must have the task before the plan's state does: the change makes the component read
  // at once.
  tasks = [TASK, ...tasks];
  await act(async () => plan.change({ task: TASK }));
  await settle();
  assert.match(text('.marketing-task'), /MT-1.*暖屿家居 · 2 个商品 执行中.*123待执行/);

  tasks = [UNCLEAR, ...tasks.slice(1)];
  // One quick interval, just enough to fetch the unclear result.
  await pass(2000);
  assert.match(text('.marketing-task'), /待核验：提交后店铺没有答复.*结果待核验查看原始信息.*营销活动报名/s);
  assert.match(text(), /请到店铺后台核对活动/);
  assert.doesNotMatch(text(), /abcdef123/);
  // No task is being executed any more, so the pace is slow again and four more seconds bring no
  // read.
  const before = reads;
  await pass(4000);
  assert.equal(reads, before);
  await act(async () => root.unmount());
});
