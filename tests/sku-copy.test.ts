/*
 * Puts words around SKU texts and takes them off again, once with direct commands and once with
 * the dialog that a seller uses. The first test reads the result from the builder's table after a
 * reload, the second one from the saved form. Both share one program and one page, and each
 * creates its own draft.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { emptySku } from '../contract/skus/new-sku.ts';
import type { BuilderSkuCopyAction, DraftWithCopy, SkuCopyPreview } from '../contract/skus/texts.ts';
import type { Script } from '../sidecar/protocol/script.ts';
import { clicksOn } from './setup/clicks.ts';
import { openSellersProgram, type SellersProgram } from './setup/sellers-program.ts';

let program: SellersProgram;
let page: Page;
let invoke: SellersProgram['invoke'];

before(async () => {
  program = await openSellersProgram();
  ({ page, invoke } = program);
});
after(() => program.end());

/** Opens the listing builder anew, and reads the first texts of all SKUs from its table. */
async function textsInTable(id: string): Promise<string[]> {
  // The choice is stored before the reload, so that the page starts with this draft and holds no
  // texts from before.
  await page.evaluate(id => localStorage.setItem('builder.selected', id), id);
  await page.reload();
  await page.locator('.nav-menu button[data-page=builder]').click();
  // `$$eval` doesn't wait and would return an empty list while the table is missing, so a price
  // field has to be there first.
  await page.waitForSelector('.sku-table input[data-column="价格"]');
  return page.$$eval('.sku-table [data-column="规格一"]', fields =>
    fields.map(field => (field as HTMLInputElement).value),
  );
}

test('a hundred SKU texts get a prefix and lose it again, and the builder shows it', async () => {
  const { id, revision, form } = await invoke('builder.create', {});
  // The numbers run from 0 to 99, which is why the checks below expect 颜色0 first and 颜色99 last.
  const skus = Array.from({ length: 100 }, (_, index) => ({
    ...emptySku(`sku-${index}`),
    value1: `颜色${index}`,
    price: 19.9,
  }));
  await invoke('builder.save', { id, revision, form: { ...form, title: '加绒卫衣', spec1: '颜色', skus } });

  const act = (action: BuilderSkuCopyAction, request: object) =>
    invoke('sop.builder_sku_copy', { builder_id: id, action, ...request });
  async function apply(request: object): Promise<void> {
    // Revisions are read anew for each change, as the change before may have moved them on.
    // Preview and apply then carry the same pair, and the preview's token says what is to be
    // applied.
    const { revision, preparation } = (await act('get', {})) as DraftWithCopy;
    const current = { revision, preparation_revision: preparation.revision };
    const { token } = (await act('sku_copy_preview', { ...current, ...request })) as SkuCopyPreview;
    await act('sku_copy_apply', { ...current, token });
  }
  await apply({ rules: [{ dimension: 'value1', prefix: '精选', suffix: '', conditions: '' }] });
  const shown = await textsInTable(id);
  assert.deepEqual([shown.length, shown[0], shown[99]], [100, '精选颜色0', '精选颜色99']);
  await apply({ restore: true });
  assert.deepEqual((await textsInTable(id))[99], '颜色99');
});

test('a seller puts words around SKU texts, and they stand there once although the sidecar ends meanwhile', async () => {
  const { button, answer, fill } = clicksOn(() => page);
  const { id, revision, form } = await invoke('builder.create', {});
  const skus = ['红色', '蓝色'].map(value1 => ({ ...emptySku(value1), value1 }));
  await invoke('builder.save', { id, revision, form: { ...form, spec1: '颜色', skus } });
  await textsInTable(id);
  // Reads the saved form and not the fields, so a text that only stands on the page doesn't count.
  const texts = async () => (await invoke('builder.get', { id })).form.skus?.map(({ value1 }) => value1);

  async function use(words: string, rules: Script['rules'] = []): Promise<void> {
    await fill('[aria-label="规格一前缀"]', words);
    await button('预览文案').click();
    // A dialog that is still opening would take the focus away.
    const tick = page.locator('[role=dialog]:not([class*="-zoom-"]) .sku-copy-claims input');
    await (await tick.waitHandle()).press('Space');
    // The rules are set only now that the preview is open, so they can't disturb the steps that
    // lead to it.
    program.script({ rules });
    await answer('使用');
    await page.waitForSelector('.sku-copy-outcome[data-kind=success]');
  }
  await button('批量修改').click();
  await page.locator('::-p-xpath(//summary[contains(., "规格值文案")])').click();
  // This text is still being typed when the seller goes on.
  await fill('[aria-label="规格一-蓝色"]', '湖蓝');
  // The sidecar ends at the first save. If the words were then put on a second time, the text
  // would be 精选精选红色, and the comparison would show it.
  await use('精选', [{ type: 'builder.save', times: 1, do: 'exit_after' }]);
  assert.deepEqual(await texts(), ['精选红色', '精选湖蓝']);
  await use('热卖');
  // New words replace the earlier ones: the result is 热卖红色, not 热卖精选红色.
  assert.deepEqual(await texts(), ['热卖红色', '热卖湖蓝']);
});
