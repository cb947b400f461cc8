/*
 * Exports the instructions for a product's images in two steps: `preview` answers with a token,
 * and `export` takes that token and writes a folder of files. Both tests work on a product that is
 * still a proposal and look at the border of the export: what may get into the folder, and which
 * state of the product a token or a photo is accepted for.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, renameSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import {
  MAIN_BRIEF,
  openInstructions,
} from '../../images/designer-briefs/sop-image-prompt/test-instructions.ts';
import { noLinks } from '../../platform/test-system.ts';
import { testTable } from '../../skus/tables/test-table.ts';
import { jobFolder } from '../../workbench/preparation/files/job-files.ts';
import { openProposal } from '../../workbench/preparation/plan-stage/test-plan.ts';

test('a planned product is handed over with its photos, and without its prices and tables', async t => {
  const { root, id, service, attachNew, read, save } = await openProposal(t);
  await attachNew({ '来源表.json': JSON.stringify(testTable([{}])) });
  const { form } = await read();
  // The search below looks for 9876 without decimals, so the price is found whichever decimals are
  // written after it.
  await save({ skus: form.skus?.map(sku => ({ ...sku, price: 9876.54 })) });

  const folderOf = (job: string) => jobFolder(root, job);
  const answer = openInstructions(root, { readProduct: service.open, jobFolder: folderOf });
  const brief = { id, mode: 'main', settings: { ...MAIN_BRIEF, name: '折叠收纳箱' } } as const;
  const { token } = await answer({ action: 'preview', ...brief });
  const { path, files } = await answer({ action: 'export', ...brief, token });
  const photos = files.filter(name => name.startsWith('素材/'));
  // Six characters are the last two of the name and `.png`, so nothing here depends on what the
  // export writes in front of them.
  assert.deepEqual(photos.map(name => name.slice(-6)).toSorted(), ['商品.png', '白色.png', '蓝色.png']);
  for (const entry of readdirSync(path, { withFileTypes: true }))
    if (entry.isFile()) assert.doesNotMatch(readFileSync(join(path, entry.name), 'utf8'), /9876/, entry.name);

  // The token has just worked with the same settings, so the new title alone makes it invalid.
  await save({ title: '另一个标题' });
  await assert.rejects(answer({ action: 'export', ...brief, token }), /商品资料已改变/);
});

test('photos behind a link are no photos of the product', { skip: noLinks }, async t => {
  const { root, id, service, read } = await openProposal(t);
  const answer = openInstructions(root, {
    readProduct: service.open,
    jobFolder: job => jobFolder(root, job),
  });
  const [photo] = (await read()).preparation.attachments ?? [];
  const folder = dirname(join(jobFolder(root, id), photo?.relative ?? ''));
  // The old path still leads to the same bytes afterwards. Reading the photo would succeed, so the
  // refusal has to come from where the file really lies.
  renameSync(folder, `${folder}-elsewhere`);
  symlinkSync(`${folder}-elsewhere`, folder, 'junction');
  const settings = { ...MAIN_BRIEF, name: '折叠收纳箱' };
  await assert.rejects(answer({ action: 'preview', id, mode: 'main', settings }), /不在商品自己的文件夹里/);
});
