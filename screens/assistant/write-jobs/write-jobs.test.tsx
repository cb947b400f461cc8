/*
 * Plays one job through the real assistant and view, with only the bridge on window replaced. The
 * seller opens the details, meets a failed write, finds the values changed, loads them and agrees
 * with a double click. The steps build on each other: each become changes the list that the fake
 * bridge returns and makes the assistant read it. The write is never answered before the last
 * check, so the dialog has to close on the list alone.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import type { AssistantJob } from '../../../contract/assistant.ts';
import { createAssistant } from '../assistant.ts';
import { AssistantContext } from '../assistant-context.ts';
import { AgentSessionRunView } from './index.tsx';

/**
 * The quotes inside 备注 make sure that escaped characters survive both the display and the copying.
 */
const JOB: AssistantJob = {
  id: 'j1',
  session_id: 's1',
  title: '把 1 家店铺的分组改为“元旦活动”',
  status: '待写入',
  revision: 1,
  digest: 'a',
  retry_started: false,
  recovery_result: '',
  error: '',
  finished_at: '',
  context: { summary: '共 1 家店铺', summary_detail: '' },
  operations: [
    {
      action: '修改店铺分组',
      reason: '',
      state: '待写入',
      error: '',
      result: '',
      payload: { table: '店铺', fields: { 分组: '元旦活动', 备注: '"新"' } },
      before: { 分组: '家居' },
    },
  ],
};
/**
 * The fake list reads this variable at each call, so assigning it is enough to change the next
 * reading.
 */
let jobs = [JOB];
/**
 * Collects only the calls that have no prepared answer.
 */
const sent: unknown[] = [];

const assistant = createAssistant();

/**
 * Stands in for the parent that keeps the open job's id. The spread leaves the job prop out
 * altogether while no id is set.
 */
function Jobs() {
  const [job, openJob] = useState<string>();
  return (
    <AssistantContext value={assistant}>
      <AgentSessionRunView busy={false} {...(job && { job })} openJob={openJob} />
    </AssistantContext>
  );
}

test('the seller agrees once, to the values that they have seen', async () => {
  const answers: Record<string, () => unknown> = {
    'agent.status': () => ({ busy: false, running: false, session_id: '', current_session_id: 's1' }),
    'agent.sessions.list': () => [{ id: 's1', title: '新会话' }],
    'agent.history': () => [],
    'agent.work.list': () => ({ jobs, run: null }),
    'stores.samples': () => ({ samples: false }),
  };
  // Stays pending to act as a command whose answer is late.
  const lateAnswer = Promise.withResolvers<void>();
  // Prepared answers are cloned, so each reading yields new objects and equal jobs can't pass as
  // identical by accident. Other calls are recorded and wait for lateAnswer.
  const invoke = async (type: string, payload: object) => {
    if (answers[type]) return structuredClone(answers[type]());
    sent.push([type, payload]);
    return lateAnswer.promise;
  };
  // onEvent never reports anything and returns an empty function for unsubscribing.
  Object.assign(window, { listingApp: { invoke, onEvent: () => () => {} } });
  const root = createRoot(document.getElementById('root') as HTMLElement);
  after(() => act(async () => root.unmount()));
  const become = (next: AssistantJob) => {
    jobs = [next];
    return act(() => assistant.read());
  };
  const button = (label: string) =>
    document.querySelector<HTMLButtonElement>(`[data-action-label="${label}"]`) as HTMLButtonElement;
  const agree = () => button('确认以上明细并写入飞书');

  await act(async () => root.render(<Jobs />));
  await become(JOB);
  await act(async () => button('查看明细').click());
  // Whoever copies a value gets its JSON.
  const value = [...document.querySelectorAll('.json-value')].at(-1);
  // The text of all the spans together must parse back to the payload fields, although it is split
  // up for display.
  assert.deepEqual(JSON.parse(value?.textContent ?? ''), JOB.operations[0]?.payload.fields);
  const read = [...(value?.querySelectorAll('b') ?? [])].map(({ textContent }) => textContent).join('');
  assert.equal(read, '分组: 元旦活动备注: \\"新\\"');

  // Throws inside the async invoke, so the command is rejected. It happens before the push, which
  // keeps this first attempt out of sent.
  answers['agent.work.execute'] = () => {
    throw new Error('资料版本冲突');
  };
  await act(async () => agree().click());
  // Without a prepared answer, the next write is recorded and left waiting.
  delete answers['agent.work.execute'];
  const operations = JOB.operations.map(operation => ({ ...operation, before: { 分组: '清仓' } }));
  // Changes content, revision and digest while the dialog is open. The old copy must stay on
  // screen, with the write button disabled and 清仓 nowhere to be seen.
  await become({ ...JOB, operations, revision: 2, digest: 'b' });
  assert.ok(agree().disabled);
  assert.doesNotMatch(document.body.textContent, /清仓/);
  await act(async () => button('查看最新内容').click());
  assert.match(document.body.textContent, /清仓/);
  assert.doesNotMatch(document.body.textContent, /资料版本冲突/, 'This was said of the older values.');

  // Both clicks go to the same element within one act.
  const pressed = agree();
  await act(async () => {
    pressed.click();
    pressed.click();
  });
  // One call for two clicks, and with revision 2 and digest b, the values loaded last.
  assert.deepEqual(sent, [['agent.work.execute', { session_id: 's1', id: 'j1', revision: 2, digest: 'b' }]]);
  // The status moves from 待写入 to 写入中 while the command is still open, which settles the race in
  // act.
  await become({ ...JOB, operations, revision: 2, digest: 'b', status: '写入中' });
  // Gives the pending promises a turn, since the second reading and the closing come after the
  // race.
  await act(() => new Promise<void>(done => setImmediate(done)));
  assert.equal(
    document.querySelector('.job-details'),
    null,
    'Without an answer, the list tells that it has begun.',
  );
  // The dialog is already gone, so this only ends the open call.
  lateAnswer.resolve();
});
