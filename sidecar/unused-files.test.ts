/*
 * Checks that a starting sidecar clears leftover files only while no other one runs in the
 * project. A second sidecar starts beside the first and must leave everything; a third starts
 * after both have ended and must remove just the unused files.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Draft } from '../contract/listings/drafts.ts';
import { png, withDraft, writeFiles } from './drafts/test-draft.ts';
import { startSidecar, writeIn } from './test-process.ts';

test('a start removes unused files, but only when no other sidecar runs', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  const files = () =>
    readdirSync(join(root, 'runtime'), { recursive: true }).map(name => String(name).replaceAll('\\', '/'));
  const present = (names: string[]) => names.filter(name => files().includes(name));
  const imagesOf = ({ id, assets }: Draft) => assets.map(({ file }) => `task-builder/${id}/${file}`);
  // A draft that is deleted again, to show that its images stay.
  const deleted = await sidecar.invoke('builder.create', { copy_id: id });
  await sidecar.invoke('builder.delete', { id: deleted.id });
  const folder = writeFiles(join(root, '新图'), { '1.png': png('new') });
  // The import gives the draft new images, so those listed in the earlier draft object are now
  // unused.
  const changed = await sidecar.invoke('builder.import_folder', { id, folder });

  const unfinished = [
    `task-builder/${id}/${randomUUID()}.png.${randomUUID()}.tmp`,
    `task-builder/${deleted.id}/${randomUUID()}.png.${randomUUID()}.tmp`,
    'exports/运行记录-2026-03-02.csv.1.tmp',
  ];
  // These resemble the removable names but lack the UUID or the known export prefix.
  const notOurs = [`task-builder/${id}/备份.png`, 'exports/订单.csv.tmp'];
  for (const name of [...unfinished, ...notOurs]) writeIn(root, `runtime/${name}`, 'content');
  const unused = [...imagesOf(draft), ...unfinished];
  const used = [...imagesOf(changed), ...imagesOf(deleted), ...notOurs];

  const second = startSidecar(t, root);
  await second.invoke('builder.list');
  await second.end();
  assert.deepEqual(present(unused), unused);

  await sidecar.end();
  const third = startSidecar(t, root);
  await third.invoke('builder.list');
  // Removal goes on after the reply, so this looks up to 100 times, 20 ms apart.
  for (let looks = 0; looks < 100 && present(unused).length > 0; looks += 1) await pause(20);
  assert.deepEqual(present(unused), []);
  assert.deepEqual(present(used), used);
});
