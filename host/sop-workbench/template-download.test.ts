import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Host } from '../collaborators.ts';
import { downloadTemplate } from './template-download.ts';

test('the product template is saved at the place that the seller chooses', async t => {
  const root = await mkdtemp(join(tmpdir(), 'workbench-'));
  t.after(() => rm(root, { recursive: true }));
  const path = join(root, 'mine.xlsx');
  const download = (format = 'xlsx', chosen: string | null = path) => {
    const desktop = { chooseSaveTarget: async () => chosen } as unknown as Host['desktop'];
    return downloadTemplate({ root, resources: join(root, 'resources'), desktop }, { format });
  };

  // No template exists yet, but the message is about the format: the format is checked first.
  await assert.rejects(download('csv'), /^Error: 商品资料模板仅支持Excel（.xlsx）$/);
  await assert.rejects(download(), /找不到商品资料模板/);
  // Each template holds the name of its own folder, so the saved copy tells where it came from. In
  // the second round both exist, and the one in `resources` must win. That round also replaces the
  // file saved before.
  for (const folder of ['templates', 'resources/templates']) {
    await mkdir(join(root, folder), { recursive: true });
    await writeFile(join(root, folder, '商品资料模板.xlsx'), folder);
    assert.deepEqual(await download(), { ok: true, path });
    assert.equal(await readFile(path, 'utf8'), folder);
  }
  assert.deepEqual(await download('xlsx', null), { cancelled: true });
});
