/*
 * Makes a round of two links for a listed product, then changes the title, pictures, first picture
 * and SKU texts of one link through its tools. The setup has to put the key file and the listed
 * product in place before the program opens on that folder. The round is made and read by
 * commands, while the changes go through the window. The state right after making is kept and
 * compared with the final one, which shows what changed in the first link and that nothing did in
 * the second.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { RoundActions, RoundAnswer, RoundContent } from '../contract/rounds/actions.ts';
import type { MultiLinkPlanState } from '../contract/rounds/state.ts';
import { pageOf } from '../platform/desktop/index.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { type ImageService, openImageService } from './setup/image-service.ts';
import { listProduct } from './setup/listed-product.ts';
import { type OpenProgram, openProgram, projectFolder } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';

const TITLE = '加厚陶瓷马克杯';
const root = projectFolder();
const OWN_PHOTO = join(root, '自己的图.png');
let service: ImageService;
let program: OpenProgram;
let page: Page;
let parent_record_id: string;
const { button, press, fill, says } = clicksOn(() => page);

before(async () => {
  service = await openImageService();
  process.env.VENDARA_PROVISIONING_FILE = join(root, 'keys.json');
  writeFileSync(process.env.VENDARA_PROVISIONING_FILE, JSON.stringify({ api_key: 'built-in-key' }));
  // Two shades give two different pictures: 90 becomes the photo of the listing, and 200 the
  // seller's own, used later as a replacement.
  const [photo, own] = await Promise.all([90, 200].map(shade => testPhoto('照片.png', { shade })));
  writeFileSync(OWN_PHOTO, String(own?.data), 'base64');
  // The record's id is needed later to create the round from this product.
  parent_record_id = await listProduct(root, {
    title: TITLE,
    stores: ['recstore01'],
    attributes: [{ name: '材质', value: '陶瓷' }],
    skus: ['奶白', '雾蓝'].map(value1 => ({ code: value1, value1, value2: '', price: 39.9, stock: 500 })),
    photos: [{ name: '照片.png', bytes: Buffer.from(String(photo?.data), 'base64') }],
  });
  program = await openProgram(root);
  page = await pageOf(program.window);
  page.setDefaultTimeout(20_000);
  await page.waitForSelector('main[data-action-page=home]');
});
after(async () => {
  await program.end();
  await service.close();
});

function send<A extends keyof RoundActions>(action: A, content: RoundContent<A>): Promise<RoundAnswer<A>> {
  return invokeFrom(page)('tasks.multi_link', { action, ...content }) as Promise<RoundAnswer<A>>;
}

async function stateWhen(
  plan_id: string,
  isReached: (state: MultiLinkPlanState) => boolean,
): Promise<MultiLinkPlanState> {
  // Asks again every 100 ms and has no limit of its own, so a state that never comes keeps the
  // test waiting.
  for (;;) {
    const { state } = await send('v2_state', { plan_id });
    if (isReached(state)) return state;
    await pause(100);
  }
}

/** All that the listing of a link gets. */
function contentOf({ title, images, sku }: MultiLinkPlanState, link_id = '') {
  // A link without images gives empty lists, so a comparison shows a difference instead of
  // breaking off.
  const { slots = [], order = [] } = images.links[link_id] ?? {};
  // The versions stand in the order of the places, so the same index in two results means the same
  // picture.
  const used = slots.map(({ current_version_id }) => current_version_id);
  return { title: title.links[link_id]?.current_title, used, order, texts: sku.links[link_id]?.rows };
}

test('a seller changes all of one link, and the other one stays as it is', async () => {
  const round = { parent_record_id, store_record_ids: ['recstore01'], link_count: 2, request_key: 'first' };
  const { plan_id } = await send('v2_create', round);
  await send('v2_generate', { plan_id });
  // Both links must be complete, since this state is the basis of all comparisons at the end.
  const made = await stateWhen(plan_id, ({ links }) => links.every(({ complete }) => complete));
  const [link, other] = made.links.map(({ link_id }) => link_id);
  const adopt = async () => {
    // It leads to the buttons that decide, which can be out of sight by now.
    await press('1 处修改还没有采用');
    await press('保存并采用');
    // Adoption is over when the link has no manual changes left. A link without an entry counts as
    // having none.
    await stateWhen(
      plan_id,
      ({ manual_changes }) => Object.keys(manual_changes[link ?? ''] ?? {}).length === 0,
    );
  };

  await page.locator('.nav-menu button[data-page=tasks]').click();
  await button('同步任务').click();
  await page
    .locator(`::-p-xpath(//tr[contains(., "${TITLE}")]//button[contains(@aria-label, "更多操作")])`)
    .click();
  await page.locator('[role=menu] ::-p-text(生成多个链接)').click();
  await press('打开', '以前的链接');
  await page.locator('[role=dialog] summary ::-p-text(高级)').click();

  await fill('[aria-label=新标题]', '自己写的标题');
  await page.keyboard.press('Enter');
  await adopt();

  await page.locator('[role=tab] ::-p-text(图片工具)').click();
  await page.locator('.link-tools [aria-label=重画图片2]').click();
  // Waits for the new picture, because before that there is nothing to adopt.
  await says('图片2重画好了');
  await adopt();
  const chooser = page.waitForFileChooser();
  await page.locator('[aria-label="换图 图片3"]').click();
  await (await chooser).accept([OWN_PHOTO]);
  await says('图片3换成自己的图');
  await adopt();
  // The new first picture isn't adopted by itself. It waits together with the SKU texts, and the
  // last `adopt` takes both.
  await page.locator('[aria-label=设置首图]').click();
  await page.locator('.ant-select-item[title=图片5]').click();

  await page.locator('[role=tab] ::-p-text(SKU工具)').click();
  await fill('[aria-label=规格一前缀]', '新款');
  await press('预览文案');
  // The texts can be put forward only after the seller has confirmed that they fit the goods.
  await page.locator('[role=dialog] ::-p-text(我确认以上文字与实物相符)').click();
  await press('放入待采用');
  await says('2 个SKU的新文案还没有采用');
  // Until it is gone, the dialog with the preview catches all clicks.
  await page.waitForSelector('.sku-copy-preview', { hidden: true });
  await adopt();

  const state = (await send('v2_state', { plan_id })).state;
  const [before, now] = [contentOf(made, link), contentOf(state, link)];
  assert.equal(now.title, '自己写的标题');
  // Gives the places whose version differs, counted from 1 as on the page: index 1 and 2 become 2
  // and 3, the redrawn and the replaced picture.
  const changed = now.used.flatMap((version, place) => (version === before.used[place] ? [] : [place + 1]));
  assert.deepEqual(changed, [2, 3]);
  // Picture 5 has index 4 in the old order and must now lead. Its version is unchanged, so it
  // isn't among the changed places.
  assert.equal(now.order[0], before.order[4]);
  assert.deepEqual(
    now.texts?.map(({ value1 }) => value1),
    ['新款奶白', '新款雾蓝'],
  );
  // Title, picture versions, order and SKU texts of the second link are compared at once, so a
  // change that spilled over to it would show.
  assert.deepEqual(contentOf(state, other), contentOf(made, other));
});
