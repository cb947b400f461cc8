import type { CommanderStep, CommanderTask } from '../contract/commander.ts';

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
export const SAMPLE_TASK: Pick<
  CommanderTask,
  'title' | 'summary' | 'run_at' | 'context' | 'steps' | 'questions'
> = {
  title: '换成蓝色界面并打开发布任务',
  summary: '先更换界面颜色，再打开发布任务页面。不会修改商品和店铺资料。',
  run_at: '',
  context: { groups: {} },
  steps: STEPS,
  questions: [],
};
