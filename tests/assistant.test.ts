/*
 * Talks to the assistant as a seller does, by typing a sentence and pressing Enter, and checks
 * both what the page says and what is stored. The tests share one program and page, so each opens
 * the page it needs and sets its own script of lost answers, errors and step times. Between
 * sentences they rely on the field being disabled while the assistant is busy: writing and reading
 * both wait until it is open.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { proposePlan } from './setup/proposed-plan.ts';
import { invokeFrom } from './setup/sellers-program.ts';
import { sidecarProcess } from './setup/sidecar-process.ts';

let program: OpenProgram;
let page: Page;
const { button, press, says, fill, answer } = clicksOn(() => page);

before(async () => {
  program = await openProgram();
  page = await program.homePage();
});
after(() => program.end());

/**
 * Leaves out a disabled field, so whoever uses this selector waits for the end of the answer under
 * way.
 */
const FIELD = '.composer textarea:not(:disabled)';
const open = (key: string) => page.locator(`.nav-menu button[data-page=${key}]`).click();

async function say(text: string): Promise<void> {
  await fill(FIELD, text);
  await page.keyboard.press('Enter');
}

/** What the field has once it is open again. */
async function typed(): Promise<string> {
  const field = await page.locator(FIELD).waitHandle();
  return field.evaluate(field => (field as HTMLTextAreaElement).value);
}

test('the help names a sentence that gives the open product another title', async () => {
  const id = await proposePlan(page, { 产品名称: '玻璃保鲜盒', 材质: '高硼硅玻璃' });
  // Asks the program and not the page, so the test sees whether a title is stored. Without a
  // proposed title it is an empty text.
  const title = async () => {
    const { preparation } = await invokeFrom(page)('sop.get', { id });
    return preparation?.operation_plan?.proposed?.title ?? '';
  };
  const before = await title();
  // The only product is open there, without a choice.
  await open('new-product');
  await says('下一步');

  await open('agent');
  await button('使用帮助').click();
  await page.keyboard.press('Enter');
  await says('我只听得懂下面几句话');
  // Called only to wait: once the field is open again, the help is complete and can be read.
  await typed();
  const help = await page.$eval('.message:last-child', ({ textContent }) => textContent);
  // The sentence is cut out of the help itself, so the test fails if the help names one that the
  // assistant doesn't understand.
  const sentence = /“(.*标题)”/.exec(help)?.[1] ?? '';
  await say(sentence);
  await says('现在不收费');
  // The seller hasn't agreed yet, so the stored title must still be the old one.
  assert.equal(await title(), before);
  await answer('开始更新');
  await says('已更新“玻璃保鲜盒”的标题');
  const changed = await title();
  assert.notEqual(changed, before);
  await button('打开商品方案').click();
  await says(changed);

  // What can't be done that way is refused before the seller is asked.
  await open('agent');
  await say('重做本款第三张图');
  await says('请在“商品图片”的图片规划里修改');
  // The tests after this one use the same page, so the refused sentence is taken out of the field.
  await fill(FIELD, '');
});

test('an instruction is taken once when its answer is lost, and what was typed stays when it fails', async () => {
  await open('agent');
  // The answer gets lost, yet the new groups have to appear and the field has to be empty, as
  // after an ordinary instruction.
  program.script({ rules: [{ type: 'agent.chat', do: 'lose' }] });
  await say('写入 元旦活动');
  await says('已列出 6 家店铺的新分组');
  assert.equal(await typed(), '');

  program.script({ rules: [{ type: 'agent.chat', do: 'error', message: '店铺资料读取失败' }] });
  await say('写入 清仓');
  await says('本次指令：店铺资料读取失败');
  // After an error the sentence stays, so the seller can send it again without typing it.
  assert.equal(await typed(), '写入 清仓');
});

test('what the seller has agreed to is written once, although the sidecar ends half-way', async () => {
  program.script({ step_ms: 1000, rules: [{ type: 'agent.work.execute', do: 'lose' }] });
  await open('stores');
  await says('山野户外装备店');
  await open('agent');
  await say('写入 元旦活动');
  await button('查看明细').click();
  await press('确认以上明细并写入飞书');
  await page.waitForFunction(() => /已写入 [1-4]/.test(document.body.textContent), { polling: 50 });
  // Ends the sidecar while between one and four stores are written, so the outcome is open for the
  // program as well.
  process.kill(sidecarProcess(), 'SIGKILL');

  await says('结果未知');
  program.script({ step_ms: 20 });
  // Meanwhile, the seller gives a store that is written already another group.
  await invokeFrom(page)('stores.group.set', { record_id: 'recstore01', group_name: '清仓' });
  await page.locator('.ant-drawer [data-action-label=核对并继续]').click();
  await says('已写入 6/6');
  await page.locator('.ant-drawer-close').click();
  // The mask of the drawer lies over the page, so the menu is used only after it has gone.
  await page.waitForSelector('.ant-drawer-mask', { hidden: true });
  await open('stores');
  await says('清仓');
  const groups = await page.$$eval('main tbody tr.ant-table-row', rows =>
    rows.map(row => row.children[3]?.textContent),
  );
  assert.deepEqual(groups, ['清仓', ...Array(5).fill('元旦活动')]);
});
