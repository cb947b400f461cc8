/*
 * Makes three links of one product on the page while the sidecar, the window and a whole program
 * end in the middle of the work, and then changes one link by hand. The image service answers in
 * batches of 3 that the test releases itself, which fixes what is under way at each interruption.
 * open is used twice and replaces both the program and the page, which the helpers look up at each
 * use. The results are read as the state of the round, and the state before the changes is
 * compared with the one after them.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { IMAGES_OF_LINK } from '../contract/limits.ts';
import type { RoundActions, RoundAnswer, RoundContent } from '../contract/rounds/actions.ts';
import type { MultiLinkPlanState } from '../contract/rounds/state.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { type ImageService, openImageService } from './setup/image-service.ts';
import { listProduct } from './setup/listed-product.ts';
import { type OpenProgram, openProgram, projectFolder } from './setup/program.ts';
import { openSeparately } from './setup/second-process.ts';
import { invokeFrom } from './setup/sellers-program.ts';
import { sidecarProcess } from './setup/sidecar-process.ts';

const TITLE = '加厚陶瓷马克杯';
const LINKS = 3;
const IMAGES = LINKS * IMAGES_OF_LINK;
/** How many images are made at the same time. */
const AT_ONCE = 3;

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
  // The two shades give different pictures, so the seller's own photo isn't the same file as the
  // one of the product.
  const [photo, own] = await Promise.all([90, 200].map(shade => testPhoto('照片.png', { shade })));
  writeFileSync(OWN_PHOTO, String(own?.data), 'base64');
  parent_record_id = await listProduct(root, {
    title: TITLE,
    stores: ['recstore01', 'recstore02'],
    attributes: [{ name: '材质', value: '陶瓷' }],
    skus: ['奶白', '雾蓝'].map(value1 => ({ code: value1, value1, value2: '', price: 39.9, stock: 500 })),
    photos: [{ name: '照片.png', bytes: Buffer.from(String(photo?.data), 'base64') }],
  });
  await open();
});
after(async () => {
  // The program ends first, while the service that it may still be talking to is there.
  await program.end();
  await service.close();
});

/** Opens the program, and in it the dialog in which links are made of the product. */
async function open(): Promise<void> {
  program = await openProgram(root);
  page = await program.homePage();
  await page.locator('.nav-menu button[data-page=tasks]').click();
  await button('同步任务').click();
  await page
    .locator(`::-p-xpath(//tr[contains(., "${TITLE}")]//button[contains(@aria-label, "更多操作")])`)
    .click();
  await page.locator('[role=menu] ::-p-text(生成多个链接)').click();
}

/**
 * Polls the first round in the product's list. Its ID is looked up once, so the round has to exist
 * before the call.
 */
async function roundWhen(isReached: (round: MultiLinkPlanState) => boolean): Promise<MultiLinkPlanState> {
  const send = <A extends keyof RoundActions>(action: A, content: RoundContent<A>) =>
    invokeFrom(page)('tasks.multi_link', { action, ...content }) as Promise<RoundAnswer<A>>;
  const { rounds } = await send('v2_round_list', { parent_record_id });
  for (;;) {
    const { state } = await send('v2_state', { plan_id: String(rounds[0]?.plan_id) });
    if (isReached(state)) return state;
    await pause(100);
  }
}

/** All that the listing of a link gets. */
function contentOf({ title, images, sku }: MultiLinkPlanState, link_id = '') {
  // A link without images or texts gives empty lists here instead of an error.
  const { slots = [], order = [] } = images.links[link_id] ?? {};
  // A place gets another version when its image is redrawn or replaced, so comparing these IDs
  // shows which images have changed.
  const used = slots.map(({ current_version_id }) => current_version_id);
  return { title: title.links[link_id]?.current_title, used, order, texts: sku.links[link_id]?.rows };
}

test('a product becomes three links, whatever ends meanwhile, and one of them is changed', async () => {
  const [first, second] = [Promise.withResolvers<undefined>(), Promise.withResolvers<undefined>()];
  const answers = [first.promise, second.promise, 'hang'] as const;
  // This covers 9 requests: 3 wait for the first promise, 3 for the second, and 3 get no answer at
  // all.
  service.next('images', ...answers.flatMap(answer => Array(AT_ONCE).fill(answer)));

  // While the dialog still opens, it takes the focus away.
  await fill('[role=dialog]:not([class*="-zoom-"]) #round-links', String(LINKS));
  await says(`${IMAGES} 张主图`);
  await press('生成');
  await service.taken('images', AT_ONCE);
  // The sidecar is killed while 3 images are being made, and their answers are released only
  // afterwards. They have to be kept all the same.
  process.kill(sidecarProcess(), 'SIGKILL');
  first.resolve(undefined);

  // What is under way outlives the window. Nothing else begins until the next start.
  await service.taken('images', 2 * AT_ONCE);
  program.close();
  // The window has to be gone while the second batch is still held back, which shows that the work
  // goes on without it.
  while (!program.window.closed) await pause(20);
  assert.match(program.lastWork() ?? '', /多链接主图正在制作/);
  second.resolve(undefined);
  await program.ended;
  // Still 6 requests: the program finished the second batch and didn't begin a third.
  assert.equal(service.requests.images.length, 2 * AT_ONCE);

  // The next start goes on with the round without a click. Its 3 requests hang, so the kill loses
  // their answers.
  const killed = await openSeparately(root, service.environment);
  await service.taken('images', 3 * AT_ONCE);
  await killed.kill();

  await open();
  await says('每家店铺都上架过，或已生成过链接');
  await press('打开', '以前的链接');
  await says(`主图 ${IMAGES - AT_ONCE}/${IMAGES}`);
  // There are as many different prompts as requests, so none of the interruptions made an image be
  // asked for twice.
  const prompts = service.requests.images.map(({ body }) => Object(body).prompt);
  assert.deepEqual([prompts.length, new Set(prompts).size], [IMAGES, IMAGES]);

  // The labels are collected first, because each click changes the page and could make element
  // handles useless.
  const lost = await page.$$eval('.round-images [aria-label^=再画一张]', all =>
    all.map(button => button.ariaLabel),
  );
  assert.equal(lost.length, AT_ONCE);
  for (const label of lost) {
    await page.locator(`.round-images [aria-label=${label}]`).click();
    await press('再画一张', '上次那张可能已经收费');
    // The next image can't be clicked as long as this question covers the page.
    await page.waitForSelector('.ant-modal-confirm', { hidden: true });
  }
  const made = await roundWhen(({ images }) =>
    Object.values(images.links).every(({ slots }) => slots.every(slot => slot.current_version_id)),
  );
  await changeFirstLink();

  // The condition holds at once, so this simply reads the state after the changes.
  const state = await roundWhen(() => true);
  const [link, ...others] = made.links.map(({ link_id }) => link_id);
  const [before, now] = [contentOf(made, link), contentOf(state, link)];
  assert.equal(now.title, '自己写的标题');
  // Places are counted from 1 as on the page: image 2 was redrawn, image 3 was replaced, and the
  // others keep their versions.
  const changed = now.used.flatMap((version, place) => (version === before.used[place] ? [] : [place + 1]));
  assert.deepEqual(changed, [2, 3]);
  // The image that was fifth now comes first. This changes the order only, not the versions.
  assert.equal(now.order[0], before.order[4]);
  assert.deepEqual(
    now.texts?.map(({ value1 }) => value1),
    ['新款奶白', '新款雾蓝'],
  );
  // The changes were made to one link, so the content of the others has to be exactly as before.
  for (const other of others) assert.deepEqual(contentOf(state, other), contentOf(made, other));
});

async function changeFirstLink(): Promise<void> {
  await page.locator('[role=dialog] summary ::-p-text(高级)').click();
  await fill('[aria-label=新标题]', '自己写的标题');
  await page.keyboard.press('Enter');
  // The title, the redrawn image and the own photo are adopted one at a time, because adopt
  // expects exactly one open change.
  await adopt();

  await page.locator('[role=tab] ::-p-text(图片工具)').click();
  await page.locator('.link-tools [aria-label=重画图片2]').click();
  await says('图片2重画好了');
  await adopt();
  // Waiting for the file chooser begins before the click that opens it, otherwise its event could
  // be missed. It is awaited only after the click.
  const chooser = page.waitForFileChooser();
  await page.locator('[aria-label="换图 图片3"]').click();
  await (await chooser).accept([OWN_PHOTO]);
  await says('图片3换成自己的图');
  await adopt();
  await page.locator('[aria-label=设置首图]').click();
  await page.locator('.ant-select-item[title=图片5]').click();

  await page.locator('[role=tab] ::-p-text(SKU工具)').click();
  // The prefix goes in front of each first value, so 奶白 becomes 新款奶白.
  await fill('[aria-label=规格一前缀]', '新款');
  await press('预览文案');
  await page.locator('[role=dialog] ::-p-text(我确认以上文字与实物相符)').click();
  await press('放入待采用');
  await says('2 个SKU的新文案还没有采用');
  // Until it is gone, the dialog with the preview catches all clicks.
  await page.waitForSelector('.sku-copy-preview', { hidden: true });
  await adopt();
}

async function adopt(): Promise<void> {
  // It leads to the buttons that decide, which can be out of sight by now.
  await press('1 处修改还没有采用');
  await press('保存并采用');
  // The click alone doesn't show that the change is stored. Only when no list of changes has an
  // entry left can the next one begin.
  await roundWhen(({ manual_changes }) => Object.values(manual_changes).every(isEmpty));
}

function isEmpty(changes: object): boolean {
  return Object.keys(changes).length === 0;
}
