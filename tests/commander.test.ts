/*
 * Takes tasks of the assistant through their life: proposed, changed, confirmed, run, stopped and
 * interrupted. The seller's part goes through the window, while lists and one prepared change go
 * straight to the program's commands. Both tests share one program, and the second picks its task
 * from the list that is there after the first.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { CommanderTask } from '../contract/commander.ts';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';
import { sidecarProcess } from './setup/sidecar-process.ts';

let program: OpenProgram;
let page: Page;
const { button, press, answer, says, fill } = clicksOn(() => page);

before(async () => {
  program = await openProgram();
  page = await program.homePage();
});
after(() => program.end());

async function newestTask(): Promise<CommanderTask> {
  const [task] = (await invokeFrom(page)('commander.list', {})) as CommanderTask[];
  // An empty list gives no task, and the test stops here with a clear failure.
  assert.ok(task);
  return task;
}

async function openTask(title: string): Promise<void> {
  await page.locator('.nav-menu button[data-page=agent]').click();
  await button('历史记录').click();
  await page.locator(`.assistant-records li ::-p-text(${title})`).click();
}

test('a task that the assistant has proposed is changed, confirmed and run, and leads the seller to another page', async () => {
  await page.locator('.nav-menu button[data-page=agent]').click();
  await page.locator('main textarea:not([disabled])').fill('计划');
  await page.keyboard.press('Enter');
  await says('已列出一个示例任务');
  await openTask('换回浅色界面');
  await press('修改计划');
  await fill('.ant-modal [aria-label=执行时间]', '2020-01-01 08:00');
  await press('保存并重新校验');
  await says('请选择将来的时间');
  // The time that was refused is removed again, as the plan couldn't be saved with it.
  await fill('.ant-modal [aria-label=执行时间]', '');
  await page.locator('.ant-modal [aria-label=界面配色]').click();
  await page.locator('.ant-select-item[title=青绿极光]').click();
  await answer('保存并重新校验');
  // Saving the change has made a second version, and it is this one that the seller confirms.
  await press('确认任务', '第 2 版');
  await press('执行任务');
  // One selector for two results: the new colours and the other page must both be there.
  await page.waitForSelector('[data-appearance=teal] main[data-action-page=stores]');
  assert.equal((await newestTask()).state, 'completed');
});

test('a task that waits for the seller can be stopped, and after an interruption it does not go on by itself', async () => {
  const invoke = invokeFrom(page);
  const task = ((await invoke('commander.list', {})) as CommanderTask[])[1];
  assert.ok(task);
  // Keeps only the first step and gives it an action that needs the seller's input. That way the
  // task surely stops and waits, whatever it did before.
  const steps = task.steps.slice(0, 1).map(step => ({ ...step, action: 'settings.credentials', args: {} }));
  await invoke('commander.revise', { ...task, steps });
  await openTask(task.title);
  const run = async () => {
    await press('确认任务');
    await press('执行任务');
    await page.waitForSelector('main[data-action-page=settings]');
    await says('任务正在等待你完成安全输入');
    await openTask(task.title);
  };
  await run();
  await press('停止任务', '执行中');
  await press('停止任务', '正在停止');
  await press('修改计划', '已取消');
  // Saving the plan of the cancelled task makes it ready to be confirmed again, which the second
  // `run` needs.
  await answer('保存并重新校验');
  await run();
  // The sidecar ends while the task waits for input. Afterwards the task must stand as 待核验 and not
  // as running.
  process.kill(sidecarProcess(), 'SIGKILL');
  await press('停止任务', '待核验');
  await page.waitForSelector('.commander-notice', { hidden: true });
});
