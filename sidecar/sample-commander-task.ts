import type { Palette } from '../contract/appearance.ts';
import type { CommanderStep, TaskProposal } from '../contract/commander.ts';
import type { PageKey } from '../contract/pages.ts';

const STEP = { state: 'pending', error: '', message: '', result: null, observed: null };

/** The steps change nothing important, and work on every computer. */
function sampleTask(title: string, { theme, page }: { theme: Palette; page: PageKey }): TaskProposal {
  const steps: CommanderStep[] = [
    {
      ...STEP,
      id: 's1',
      action: 'appearance.set',
      title: '更换界面颜色',
      purpose: '换一种界面颜色',
      args: { theme },
      explanation: '只改变软件的颜色，随时可以在设置里换回。',
    },
    {
      ...STEP,
      id: 's2',
      action: 'page.open',
      title: '打开页面',
      purpose: '查看一个页面',
      args: { page },
      explanation: '只打开页面，不会发布商品。',
    },
  ];
  return {
    title,
    // It must still be true after the seller has changed the steps.
    summary: '先更换界面颜色，再打开一个页面。不会修改商品和店铺资料。',
    run_at: '',
    context: { groups: {} },
    steps,
    questions: [],
  };
}

/** Shows a new user what a task is. */
export const SAMPLE_TASK = sampleTask('换成蓝色界面并打开上架任务', { theme: 'blue', page: 'tasks' });

/** What the assistant proposes when it is asked for a plan. */
export const PROPOSED_TASK = sampleTask('换回浅色界面并打开店铺管理', { theme: 'business', page: 'stores' });
