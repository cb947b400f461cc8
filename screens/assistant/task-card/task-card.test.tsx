/*
 * Checks the titles of steps, the editing of parameters and the saving of a task that has changed
 * elsewhere. The last two render real components into the page and work them through focus, typing
 * and clicks, with the app's bridge replaced by a function in the test. They depend on the order
 * of their steps, because each one starts from what the one before has left.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { message } from 'antd';
import { act, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type { CommanderTask } from '../../../contract/commander.ts';
import { REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { AgentPlanCard } from './index.tsx';
import { agentStepTitle } from './labels.ts';
import { AgentParamsView } from './params-view.tsx';

let root: Root;
// Needs an element with the id `root` in the document. Each test gets a root of its own, and
// unmounting it ends effects such as polling.
beforeEach(() => {
  root = createRoot(document.getElementById('root') as HTMLElement);
});
afterEach(() => act(async () => root.unmount()));

const labelled = (label: string) => document.querySelector(`[aria-label="${label}"]`) as HTMLInputElement;

/**
 * Focus, typing and blur are awaited one by one, so that React has rendered after each before the
 * next begins.
 */
async function fill(label: string, text: string) {
  await act(async () => labelled(label).focus());
  await typeInto(labelled(label), text);
  await act(async () => labelled(label).blur());
}

test('a step has a title, also when it only came with the name of its action', () => {
  const create = 'feishu.table.create';
  // The third case is a title made of 飞书 and the action without its prefix; the last has neither a
  // label nor a title of its own.
  const cases: [action: string, title: string, shown: string][] = [
    [create, '', '新建飞书数据表'],
    [create, create, '新建飞书数据表'],
    [create, '飞书table.create', '新建飞书数据表'],
    [create, '建商品表', '建商品表'],
    ['page.open', '打开页面', '打开页面'],
    ['page.open', 'page.open', '执行步骤'],
  ];
  for (const [action, title, shown] of cases) assert.equal(agentStepTitle({ action, title }), shown, title);
});

test('each parameter keeps its kind when it is changed, and a secret is neither shown nor lost', async t => {
  // Catches the message that refuses an input, so that its text can be compared.
  const refusal = t.mock.method(message, 'error', () => {});
  const before = {
    price: 12.5,
    name: 'A',
    content: null,
    api_key: 'sk-1',
    skus: [{ code: { $ref: 's1.code', more: 1 } }, { stock: 3 }],
  };
  let args: unknown = before;
  // Copies its state out to `args` on each render, so the test can compare the whole value and not
  // only what is on the screen.
  function Editor() {
    const [value, change] = useState(args);
    args = value;
    return <AgentParamsView value={value} onChange={change} />;
  }
  await act(async () => root.render(<Editor />));
  assert.doesNotMatch(document.body.innerHTML, /sk-1/);
  assert.match(document.body.textContent, /接收前一步结果：s1\.code/);

  await fill('售价', '很多');
  // One turn of the timer lets the refusal come through before it is looked for.
  await act(async () => new Promise(resolve => setTimeout(resolve)));
  assert.equal(refusal.mock.calls[0]?.arguments[0], '售价请填写数字');
  await fill('名称', '15');
  await fill('库存', '40');
  // The price is still 12.5, since 很多 was refused. The name is the text "15", the stock the number
  // 40, and the first entry keeps its `$ref` along with `more`. The key that was never shown is
  // there too.
  assert.deepEqual(args, { ...before, name: '15', skus: [before.skus[0], { stock: 40 }] });
  await fill('售价', '13');
  await fill('内容', '新');
  assert.deepEqual(args, {
    ...before,
    name: '15',
    price: 13,
    content: '新',
    skus: [before.skus[0], { stock: 40 }],
  });
});

const TASK: CommanderTask = {
  id: 'p1',
  revision: 1,
  digest: 'a',
  title: '换颜色',
  state: 'draft',
  summary: '',
  run_at: '',
  validation: { ok: true, errors: [] },
  context: { groups: {} },
  steps: [],
  questions: [],
  message: '',
};

test('a task that has changed meanwhile is shown anew, and what the seller has entered stays until it is saved', async () => {
  let newest = TASK;
  const sent: { revision: number; title?: string }[] = [];
  // Stands in for the app: the first save fails for a reason that has nothing to do with
  // revisions. After that, a save passes only with the current revision and raises it by one.
  const invoke = async (_: string, payload: CommanderTask) => {
    sent.push({ revision: payload.revision, title: payload.title });
    if (sent.length === 1) throw new Error('磁盘空间不足');
    if (payload.revision !== newest.revision) throw new Error(REVISION_CONFLICT);
    newest = { ...newest, ...payload, revision: payload.revision + 1 };
  };
  Object.assign(window, { listingApp: { invoke, onEvent: () => () => {} } });
  function Shown() {
    const [plan, show] = useState(newest);
    // The list can't be read after the last action. It has worked all the same.
    const read = async () => {
      show(newest);
      if (newest.revision === 3) throw new Error('软件没有回应');
    };
    return <AgentPlanCard plan={plan} onRefresh={read} />;
  }
  // Gives promises, timers and renders 20 ms to settle inside `act`.
  const settle = () => act(async () => new Promise(resolve => setTimeout(resolve, 20)));
  async function click(selector: string) {
    // The button may not be there yet, or be disabled while an action runs, so the click waits for
    // it.
    while (!document.querySelector(`${selector}:not([disabled])`)) await settle();
    await act(async () => document.querySelector<HTMLElement>(selector)?.click());
    await settle();
  }
  const save = '.ant-modal-footer [data-ui-role=primary]';

  await act(async () => root.render(<Shown />));
  await click('[data-action-label=修改计划]');
  await fill('任务名称', '我的名称');
  // Changed elsewhere while the dialog is open. The card hasn't read it yet and still holds
  // revision 1.
  newest = { ...TASK, revision: 2, title: '别处的名称' };
  await click(save);
  assert.match(document.body.textContent, /没有保存.*磁盘空间不足/s);
  // The read after the first failure has brought revision 2 to the card, but the dialog wasn't
  // told that it is outdated. It sends 1 again and now meets the conflict.
  await click(save);
  assert.match(document.body.textContent, /别处的名称.*没有保存.*再次保存，会以这里的内容为准/s);
  assert.equal(labelled('任务名称').value, '我的名称');
  await click(save);
  // Only the third save names revision 2, after the seller was warned. It makes revision 3, whose
  // read fails in `Shown`.
  assert.deepEqual(sent, [
    { revision: 1, title: '我的名称' },
    { revision: 1, title: '我的名称' },
    { revision: 2, title: '我的名称' },
  ]);
  // The dialog has closed, so the failed read didn't turn the save into a failure.
  assert.equal(labelled('任务名称'), null);
  assert.doesNotMatch(document.body.textContent, /软件没有回应/);
});
