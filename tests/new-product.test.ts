import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import { pageOf } from '../platform/desktop/index.ts';
import { writeTemplate } from '../sidecar/product-template/file.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';

let program: OpenProgram;
let page: Page;
const { button, press, says } = clicksOn(() => page);

before(async () => {
  program = await openProgram();
  page = await pageOf(program.window);
  await page.waitForSelector('main[data-action-page=home]');
});
after(() => program.end());

/** Brings files that the seller has on their computer. */
async function bring(field: string, files: Record<string, Buffer>): Promise<void> {
  const paths = Object.entries(files).map(([name, content]) => {
    const path = join(program.root, name);
    writeFileSync(path, content);
    return path;
  });
  const input = await page.waitForSelector(`input[aria-label=${field}]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...paths);
}

async function photo(shade: number): Promise<Buffer> {
  return Buffer.from((await testPhoto('照片.png', { shade })).data, 'base64');
}

test('a filled template and photos become a product with its plan, also when the sidecar ends meanwhile', async () => {
  await page.locator('.nav-menu button[data-page=new-product]').click();
  await button('录入新商品资料').click();
  const template = await writeTemplate({
    商品: [['商品名称', '玻璃保鲜盒', '']],
    SKU: [['640', 'ml', 1, '带盖', 29.9, 800, '', '', '', 'B-1', '大号.png', '']],
  });
  await bring('已填写模板', { '保鲜盒.xlsx': template });
  await bring('商品照片', { '正面.png': await photo(1), '大号.png': await photo(2) });
  await says('已识别 2 张照片');

  program.script({ rules: [{ type: 'builder.sop_plan', do: 'exit' }] });
  await press('创建并生成方案');
  await says('生成中断了');
  program.script({});
  await press('生成商品方案');
  await page.waitForSelector('main[data-action-page=plan-basic] .plan');
  await page.waitForSelector('.intake', { hidden: true });

  const products = await invokeFrom(page)('sop.list', { rows: true });
  assert.deepEqual(
    products.map(({ preparation }) => [preparation?.name, preparation?.operation_plan?.state]),
    [['玻璃保鲜盒', '待审核方案']],
  );
});
