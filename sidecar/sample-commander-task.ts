import type { CommanderStep } from '../contract/commander.ts';
import type { TaskProposal } from './commander.ts';

const STEP = { state: 'pending', error: '', message: '', result: null, observed: null };

const STEPS: CommanderStep[] = [
  {
    ...STEP,
    id: 's1',
    action: 'appearance.set',
    title: '更换界面颜色',
    purpose: '换成蓝色界面',
    args: { theme: 'blue' },
    explanation: '只改变软件的颜色，随时可以在设置里换回。',
  },
  {
    ...STEP,
    id: 's2',
    action: 'page.open',
    title: '打开页面',
    purpose: '查看发布任务',
    args: { page: 'tasks' },
    explanation: '只打开页面，不会发布商品。',
  },
];

/** Shows a new user what a task is. Its steps change nothing important. */
export const SAMPLE_TASK: TaskProposal = {
  title: '换成蓝色界面并打开发布任务',
  summary: '先更换界面颜色，再打开发布任务页面。不会修改商品和店铺资料。',
  run_at: '',
  context: { groups: {} },
  steps: STEPS,
  questions: [],
};

/** What the assistant proposes when it is asked for a plan. */
export const PROPOSED_TASK: TaskProposal = {
  title: '检查更新并打开上架任务',
  summary: '先检查软件更新，再打开上架任务。不会发布商品，也不会修改店铺资料。',
  run_at: '',
  context: { groups: {} },
  steps: [
    {
      ...STEP,
      id: 's1',
      action: 'updates.check',
      title: '检查软件更新',
      purpose: '看有没有新版本',
      args: {},
      explanation: '只检查，不会下载或安装。',
    },
    {
      ...STEP,
      id: 's2',
      action: 'page.open',
      title: '打开页面',
      purpose: '查看上架任务',
      args: { page: 'tasks' },
      explanation: '只打开页面，不会发布商品。',
    },
  ],
  questions: [],
};
