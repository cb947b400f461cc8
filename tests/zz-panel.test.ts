/*
 * Walks through the assistant's page and takes numbered screenshots on the way, while console
 * messages, page errors and the focused element go to the output. Nothing is asserted, so the test
 * fails only if a step throws, for example because an element doesn't appear. The steps form one
 * sequence, from a proposed plan through tasks and a deletion to the cleared records, and each
 * needs the state that the one before has left.
 */
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { pageOf } from '../platform/desktop/index.ts';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { proposePlan } from './setup/proposed-plan.ts';
import { invokeFrom } from './setup/sellers-program.ts';

let program: OpenProgram;
let page: Page;
const { button, press } = clicksOn(() => page);
let shots = 0;
/**
 * The pause lets movement on the page end. The counter rises before it is used, so the first
 * picture is `/tmp/panel-1-first.png`.
 */
const shot = async (name: string) => {
  await pause(500);
  await page.screenshot({ path: `/tmp/panel-${++shots}-${name}.png` });
};
before(async () => {
  program = await openProgram();
  page = await pageOf(program.window);
  page.setDefaultTimeout(10_000);
  page.on('console', m => console.log('console', m.text().slice(0, 500)));
  page.on('pageerror', m => console.log('pageerror', String(m).slice(0, 800)));
  await page.setViewport({ width: 1360, height: 860 });
  await page.waitForSelector('main[data-action-page=home]');
});
after(() => program.end());

test('look', async () => {
  const invoke = invokeFrom(page);
  const id = await proposePlan(page, { 材质: '高硼硅玻璃' });
  await page.evaluate(id => localStorage.setItem('sop.selected', id), id);
  // Either name of the page will do, as the selector takes the button that the menu has.
  await page.locator('.nav-menu button[data-page=assistant], .nav-menu button[data-page=agent]').click();
  await pause(2500);
  await shot('first');
  const [session] = await invoke('agent.sessions.list');
  await invoke('agent.chat', { session_id: session?.id ?? '', content: '写入 元旦活动', attachments: [] });
  await invoke('agent.chat', { session_id: session?.id ?? '', content: '计划', attachments: [] });
  await pause(4500);
  await shot('to-confirm');
  await button('历史记录').click();
  await shot('tasks');
  await page.locator('.record-list li button').click();
  await shot('task');
  for (const [tab, name] of [['商品', 'products'], ['会话', 'sessions'], ['写入任务', 'jobs']] as const) {
    await page.locator(`.ant-drawer [role=tab] ::-p-text(${tab})`).click();
    await shot(name);
  }
  // The first 200 characters of the element are enough to recognise it in the output.
  const focused = () => page.evaluate(() => document.activeElement?.outerHTML.slice(0, 200));
  await page.locator('.ant-drawer [role=tab] ::-p-text(指令任务)').click();
  await pause(300);
  // Deletes with the keyboard, so that the output shows where the focus goes once the button that
  // had it is gone.
  await page.focus('.record-list li .ant-btn');
  await page.keyboard.press('Enter');
  await pause(1500);
  console.log('focus after deletion', await focused());
  await shot('deleted');
  await page.keyboard.press('Escape');
  await pause(600);
  await page.setViewport({ width: 1080, height: 680 });
  await shot('small');
  await button('展开详情').click();
  await pause(1500);
  await shot('details');
  await page.keyboard.press('Escape');
  await pause(600);
  await button('移出助手').click();
  await pause(1500);
  await shot('forgotten');
  console.log('focus after 移出', await focused());
  await button('清空助手记录').click();
  await pause(600);
  await shot('question');
  // Answers the question that the button with the same words has just opened.
  await press('清空助手记录');
  await pause(2500);
  await shot('cleared');
  console.log('focus after clear', await focused());
});
