/*
 * Sends a product in through the local service, plans its pictures in the page, and has a model
 * paint two scenes and a background. The program is closed while the first of these is unfinished,
 * and a second program on the same folder goes on with it. The image service counts the
 * submissions, which shows whether work already submitted is submitted again. The answers of the
 * service are held and released by a switch outside the program, so it outlasts the restart.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { JIMENG } from '../contract/service-addresses.ts';
import { pageOf } from '../platform/desktop/index.ts';
import { writeTemplate } from '../sidecar/product-template/write.ts';
import { writeTestPhotos } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { holdTasks } from './setup/image-answers.ts';
import { openImageService } from './setup/image-service.ts';
import { agree, connect } from './setup/local-client.ts';
import { openProgram } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';

/**
 * The order matters: the first photo belongs to the SKU and the main picture, and the other three
 * go to the cards in turn.
 */
const PHOTOS = ['正面.png', '桌上.png', '近景.png', '背面.png'];
/**
 * Later steps choose facts by these texts. The last value holds two of them, '盖子密封' and '一拉就开', on
 * either side of its comma.
 */
const FACTS = { 商品名称: '折叠收纳箱', 材质: '牛津布', 用途: '收纳换季衣物', 特点: '盖子密封，一拉就开' };

test('a model paints the scenes and the background that the seller has chosen, and a closed program asks for them later', async t => {
  process.env.SOP_API_ENABLE = '1';
  const service = await openImageService();
  t.after(() => service.close());
  let program = await openProgram();
  t.after(() => program.end());
  program.script({ step_ms: 20 });
  let page = await program.homePage();
  const { button, openSection, says } = clicksOn(() => page);
  const press = async (label: string) => (await button(label).waitHandle()).press('Enter');
  // Counts only the requests that submit a task. The others among the tasks would make the number
  // too high.
  const submitted = () =>
    service.requests.tasks.filter(({ url }) => url.searchParams.get('Action') === JIMENG.submit).length;

  const send = await connect(program.root);
  const template = await writeTemplate({
    商品: Object.entries(FACTS).map(([field, value]) => [field, value, '']),
    SKU: [['棕色', '', 1, '', 12.8, 60, '', '', '', '', '正面.png', '']],
  });
  const template_file = { name: '资料.xlsx', data: template.toString('base64') };
  const { id } = await send('POST', 'product-plans', { external_request_id: 'shop-order-1', template_file });
  await invokeFrom(page)('sop.image_profile_save', {
    id: 'own',
    name: '我的即梦',
    protocol: 'jimeng46_cv',
    access_key_id: 'id',
    secret_access_key: 'key',
    base_url: JIMENG.address,
    model: JIMENG.model,
    storage_bucket: 'sellers-photos',
    storage_region: 'cn-beijing',
  } as never);

  await openSection(id, '基础资料');
  const chooser = page.waitForFileChooser();
  await press('添加照片');
  await (await chooser).accept(await writeTestPhotos(join(program.root, 'photos'), PHOTOS, 100));
  await says('每个SKU都有');
  await press('生成商品方案');

  await openSection(id, '核对与采用');
  await press('方案设置');
  const drawer = '.plan-editor-drawer';
  // Looks for the whole label inside the drawer, so a button of the page behind it, or one with a
  // longer label, isn't taken.
  const take = (label: string) =>
    page.locator(`${drawer} ::-p-xpath(.//button[normalize-space(.)="${label}"])`).click();
  /** Chooses the first option that has this text. */
  const pick = async (label: string, text: string) => {
    await page.locator(`${drawer} .ant-select:not(.ant-select-disabled) [aria-label="${label}"]`).click();
    // The list isn't looked for inside the drawer, since Ant Design puts it at the end of the body
    // by default. Waiting until it is hidden keeps the next choice from clicking in the old list.
    const list = '.ant-select-dropdown:not(.ant-select-dropdown-hidden)';
    await page.locator(`${list} .ant-select-item ::-p-text(${text})`).click();
    await page.waitForSelector(list, { hidden: true });
  };
  await take('图片规划');
  await take('重新生成方案');
  await says('卡片1');
  await pick('T1title事实', '折叠收纳箱');
  await pick('T1subtitle事实', '盖子密封');
  await pick('T1真实主商品图', '正面');
  // Card 1 gets the photo '桌上', card 2 '近景' and card 3 '背面'. Only the first two get a painted
  // scene, and with the background chosen below that makes three paid parts.
  for (const [place, text] of ['收纳换季衣物', '一拉就开', '牛津布'].entries()) {
    await pick(`T1卡片${place + 1}事实`, text);
    await pick(`T1卡片${place + 1}素材`, PHOTOS[place + 1]?.slice(0, 2) ?? '');
    if (place < 2) await page.locator(`${drawer} [aria-label="T1卡片${place + 1}AI场景"]`).click();
  }
  await pick('T1footer事实', '牛津布');
  await take('保存 T1 卡片配方');
  await page.locator(`${drawer} .detail-kinds ::-p-text(AI仅制作无字背景)`).click();
  await take('保存类型化详情计划');
  await page.keyboard.press('Escape');
  await page.waitForSelector(drawer, { hidden: true });
  await press('新建上架任务');
  await page.waitForSelector('main[data-action-page=builder]');

  await openSection(id, '商品图片');
  // Set before the start, so that the first task can't be finished before the program closes.
  holdTasks(true);
  await press('开始做图');
  assert.match(await agree(page, '同意付费并开始'), /模型另画 3 个场景和背景/);
  await service.taken('tasks', 3);
  program.close();
  await program.ended;
  // Three requests have arrived, but only one of them is a submission. The other two parts haven't
  // been ordered yet.
  assert.equal(submitted(), 1);

  // Released before the new program asks, or it would wait for the held task as well.
  holdTasks(false);
  program = await openProgram(program.root);
  page = await pageOf(program.window);
  await openSection(id, '商品图片');
  await press('继续做图');
  await agree(page, '同意付费并开始');
  await says('7 张图片都通过了检查 · 共付费 3 次');
  // One submission from before the closing and two after it. A fourth would mean that the first
  // part was paid again.
  assert.equal(submitted(), 3);
  await press('验收图片');
  await says('张图片已放进商品');
});
