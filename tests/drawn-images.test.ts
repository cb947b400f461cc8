/*
 * Another program starts a product by sending a filled-in template, and the seller finishes it in
 * the window: photos, plan, pictures, adoption. The pictures are drawn on the computer itself, so
 * the consent has to say that nothing is paid for them. At the end each of the two SKUs must show
 * a picture of its own.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { writeTemplate } from '../sidecar/product-template/write.ts';
import { writeTestPhotos } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { agree, connect } from './setup/local-client.ts';
import { openProgram } from './setup/program.ts';

test('images of a product that another program has started are drawn here, and each SKU gets its own', async t => {
  process.env.SOP_API_ENABLE = '1';
  const program = await openProgram();
  t.after(() => program.end());
  program.script({ step_ms: 20 });
  const page = await program.homePage();
  const { button, openSection, says } = clicksOn(() => page);
  // Waits for the button and presses Enter on it, instead of clicking with the mouse.
  const press = async (label: string) => (await button(label).waitHandle()).press('Enter');

  const send = await connect(program.root);
  // A row of the template depends on position. The file name in it, such as 棕色.png for 棕色, matches
  // a photo that is added later, which is how a SKU finds its photo.
  const sku = (color: string) => [color, '', 1, '', 12.8, 60, '', '', '', '', `${color}.png`, ''];
  const template = await writeTemplate({
    商品: [
      ['商品名称', '手工牛皮钥匙扣', ''],
      ['材质', '头层牛皮', ''],
    ],
    SKU: ['棕色', '黑色'].map(sku),
  });
  const { id } = await send('POST', 'product-plans', {
    external_request_id: 'shop-order-1',
    image_plan_start: 'system_default',
    template_file: { name: '资料.xlsx', data: template.toString('base64') },
  });

  const photos = await writeTestPhotos(join(program.root, 'photos'), ['棕色.png', '黑色.png'], 100);
  await openSection(id, '基础资料');
  // The wait starts before the button is pressed, as a chooser that opened earlier would be
  // missed.
  const chooser = page.waitForFileChooser();
  await press('添加照片');
  await (await chooser).accept(photos);
  await says('每个SKU都有');
  await press('生成商品方案');

  await openSection(id, '核对与采用');
  await press('下一步：商品图片');
  await press('开始做图');
  assert.match(await agree(page, '同意付费并开始'), /本机绘制 6 张\n不付费做图/);
  await says('6 张图片都通过了检查');
  await press('验收图片');
  await says('6 张图片已放进商品');
  await press('采用方案，去上架');
  // A set keeps equal addresses once. If both SKUs showed the same picture, its size would stay 1
  // and the wait would run out.
  await page.waitForFunction(
    () =>
      new Set([...document.querySelectorAll<HTMLImageElement>('[data-sku-id] img')].map(({ src }) => src))
        .size === 2,
  );
});
