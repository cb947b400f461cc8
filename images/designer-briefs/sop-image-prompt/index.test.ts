/*
 * Runs the instruction actions from draft to finished folder on real files, and disturbs something
 * between two steps. The usual path is to load a draft, attach photos, take a preview, and hand
 * its token with the same brief to an export, a document or a validation. Each test opens a draft
 * of its own under its own project root. What counts is the message of a refusal and what is left
 * on disk afterwards. Failures of the file system are simulated by replacing functions for the
 * whole process, so they have to be undone after the test.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs, {
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { bytesDigest } from '../../../platform/digest.ts';
import { KILLED } from '../../../platform/test-killed.ts';
import { noLinks } from '../../../platform/test-system.ts';
import { MANIFEST } from './export-folder.ts';
import type { InstructionSurroundings } from './index.ts';
import { briefOf, MAIN_BRIEF, openInstructions, projectRoot, writePhotos } from './test-instructions.ts';

/**
 * It runs as a process of its own, so that its death doesn't end the tests.
 */
const EXPORTER = fileURLToPath(new URL('./test-exporter.ts', import.meta.url));

/** A draft with three photos. */
async function openDraft(t: TestContext, changes: Partial<InstructionSurroundings> = {}) {
  const root = projectRoot(t);
  const photos = writePhotos(root, ['正面.jpg', '侧面.png', '细节.webp']);
  // The chooser hands out this very array. A test that splices it decides what the next
  // local_attach receives.
  const answer = openInstructions(root, { chooseFiles: async () => photos, ...changes });
  const { id } = await answer({ action: 'local_load' });
  const { job } = await answer({ action: 'local_attach', id });
  const copies = job.preparation.attachments.map(({ file }) =>
    join(root, 'runtime/image-prompt-local', id, 'materials', file),
  );
  return { root, photos, answer, id, job, copies };
}

/** From now on, this function for files fails for the file with this name. */
function failOn(t: TestContext, name: 'open' | 'copyFile', file: string, code: string): void {
  // Taken before the mock is in place. Looked up inside the mock, it would be the mock itself and
  // call itself without end.
  const work = fs.promises[name] as (...received: unknown[]) => Promise<unknown>;
  t.mock.method(fs.promises, name, async (...received: unknown[]) => {
    // Any argument counts, so copyFile fails for a source or a target with this ending. An
    // exported photo keeps its name at the end, behind number and category.
    if (received.some(path => String(path).endsWith(file))) throw Object.assign(new Error(code), { code });
    return work(...received);
  });
  // Modules that import copyFile or open by name see the replacement only after this call.
  syncBuiltinESMExports();
  // The order matters: synchronizing before the restore would leave the mocks in the named imports
  // of later tests.
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}

test('a folder has everything that its list says, and a photo that was changed after the preview keeps it from being made', async t => {
  const { answer, job, copies } = await openDraft(t);
  const { token, local_job } = await answer({ action: 'preview', ...briefOf(job) });
  assert.equal(local_job?.form.title, '陶瓷马克杯');
  // The preview can return a newer draft, and the brief that goes with the token is built from
  // that one.
  const shown = { ...briefOf(local_job ?? job), token };

  const [front = '', side = ''] = copies;
  const before = readFileSync(side);
  writeFileSync(side, 'Another photo');
  await assert.rejects(answer({ action: 'export', ...shown }), /原素材已变化：侧面\.png/);
  // The same bytes give the same digest, and the refused export hasn't used up the token.
  writeFileSync(side, before);

  const { path, files } = await answer({ action: 'export', ...shown });
  const listed: { name: string; sha256: string }[] = JSON.parse(
    readFileSync(join(path, MANIFEST), 'utf8'),
  ).files;
  assert.deepEqual(
    listed.map(({ name }) => name),
    files,
  );
  for (const { name, sha256 } of listed) assert.equal(bytesDigest(readFileSync(join(path, name))), sha256);
  // Found by its digest, because the export gives the photo another name.
  assert.ok(listed.some(({ sha256 }) => sha256 === bytesDigest(readFileSync(front))));
});

test('an export that was killed has no list, and the next one is complete', async t => {
  const { root, answer, id, job } = await openDraft(t);
  // The other process receives nothing but the root, so the brief has to be on disk before it
  // starts.
  await answer({ action: 'draft', ...briefOf(job) });
  const exporter = spawn(process.execPath, [EXPORTER, root], { stdio: 'inherit' });
  assert.deepEqual(await once(exporter, 'exit'), KILLED);
  const exportsIn = () => {
    const folder = join(root, 'runtime/image-prompt', id);
    const exported = readdirSync(folder, { withFileTypes: true }).filter(entry => entry.isDirectory());
    return exported.map(({ name }) => existsSync(join(folder, name, MANIFEST)));
  };
  // The folder exists, but the manifest is written last, and a killed process can't run the
  // cleanup in exportFolder.
  assert.deepEqual(exportsIn(), [false]);

  const restarted = openInstructions(root);
  const brief = briefOf(await restarted({ action: 'local_load' }));
  const { token } = await restarted({ action: 'preview', ...brief });
  await restarted({ action: 'export', ...brief, token });
  // The unfinished folder stays, and the new export gets one beside it. Sorting makes the result
  // independent of the folder names.
  assert.deepEqual(exportsIn().toSorted(), [false, true]);
});

test('nothing stays of a folder for which the disk has no room', async t => {
  const { root, answer, id, job } = await openDraft(t);
  const { token, local_job = job } = await answer({ action: 'preview', ...briefOf(job) });
  // The third photo fails after two were copied, so the cleanup has a folder with content to
  // remove.
  failOn(t, 'copyFile', '细节.webp', 'ENOSPC');
  await assert.rejects(answer({ action: 'export', ...briefOf(local_job), token }), { code: 'ENOSPC' });
  assert.deepEqual(readdirSync(join(root, 'runtime/image-prompt', id)), ['draft.json']);
});

test('while the seller chooses a place for the document, the product can change, and then nothing is written', async t => {
  // One promise keeps the save dialog open, and the other tells the test that it was asked for.
  const chosen = Promise.withResolvers<string>();
  const opened = Promise.withResolvers<string>();
  const { root, answer, job } = await openDraft(t, {
    chooseSaveTarget({ suggestedName }) {
      opened.resolve(suggestedName);
      return chosen.promise;
    },
  });
  // 6 characters and 98 times 5 make 496, with a slash and a line break among them. The suggestion
  // has to replace the slash and shorten the rest.
  const name = `杯子/大号\n${'很长的名称'.repeat(98)}`;
  const { token, local_job = job } = await answer({ action: 'preview', ...briefOf(job, name) });
  // Not awaited here: it can't settle before the test chooses a place further down.
  const saving = answer({ action: 'docx', ...briefOf(local_job, name), token });
  const suggested = await opened.promise;
  assert.match(suggested, /^杯子_大号.{50,60}-主图\.docx$/u);

  await answer({ action: 'draft', ...briefOf(local_job, '保温杯') });
  chosen.resolve(join(root, suggested));
  await assert.rejects(saving, /请重新预览/);
  assert.equal(existsSync(join(root, suggested)), false);
});

test('a document lies beside its folder, and one that is open elsewhere says so', async t => {
  const { root, answer, job } = await openDraft(t, {
    chooseSaveTarget: async () => join(root, '交付', '杯子'),
  });
  const { token, local_job = job } = await answer({ action: 'preview', ...briefOf(job) });
  const shown = { ...briefOf(local_job), token };
  const saved = await answer({ action: 'docx', ...shown });
  // Narrows the type, since a cancelled answer has no path.
  assert.ok(!('cancelled' in saved));
  assert.equal(saved.path, join(root, '交付/杯子.docx'));
  assert.ok(existsSync(join(saved.materials_path, MANIFEST)));

  // The document can be opened no more, as when Word holds it. The same token leads to the same
  // place as before.
  failOn(t, 'open', '杯子.docx', 'EBUSY');
  await assert.rejects(answer({ action: 'docx', ...shown }), /正在其他程序中打开/);
});

test('a preview stands until there are 20 newer ones, or another brief', async t => {
  const { answer, job } = await openDraft(t);
  const { token, local_job = job } = await answer({ action: 'preview', ...briefOf(job) });
  const brief = briefOf(local_job);
  const shown = { action: 'validate', ...brief, token } as const;
  await assert.rejects(answer({ ...shown, settings: { ...MAIN_BRIEF, main_count: 4 } }), /制作设置已改变/);
  // With the first one, these 19 make 20, so it still stands. The refusal above hasn't removed it
  // either.
  for (let newer = 0; newer < 19; newer += 1) await answer({ action: 'preview', ...brief });
  assert.ok((await answer(shown)).prompt);
  // The 20th newer one pushes the first out, although it was used just before: use doesn't prolong
  // it.
  await answer({ action: 'preview', ...brief });
  await assert.rejects(answer(shown), /请重新生成/);
});

test('a file that is too large or empty is named, and none is added', async t => {
  const { root, photos, answer, id, job } = await openDraft(t);
  const [first = ''] = photos;
  const large = join(root, '说明书.pdf');
  writeFileSync(large, '');
  // Extends the file to one byte above the limit without writing 25 MB of content.
  truncateSync(large, 25 * 1024 * 1024 + 1);
  const empty = join(root, '空的.jpg');
  writeFileSync(empty, '');
  // A good photo comes along with the two bad files, to show that it isn't added alone.
  photos.splice(0, 3, ...writePhotos(root, ['新的.jpg']), large, empty);
  await assert.rejects(
    answer({ action: 'local_attach', id }),
    /“说明书\.pdf”超过 25 MB.*“空的\.jpg”是空文件/,
  );
  const { preparation } = await answer({ action: 'local_load' });
  assert.equal(preparation.attachments.length, 3);

  // A photo that the draft has already, chosen twice, changes nothing, so the revision stays.
  photos.splice(0, 3, first, first);
  assert.equal((await answer({ action: 'local_attach', id })).job.revision, job.revision);
});

test('a draft whose photo was replaced by a link still opens, and takes the photo again', {
  skip: noLinks,
}, async t => {
  const { root, photos, answer, id, job, copies } = await openDraft(t);
  const [photo = ''] = photos;
  const [copy = ''] = copies;
  rmSync(copy);
  // The link leads to the photo chosen at first. Readable content isn't enough: the preview wants
  // a file of the draft's own.
  symlinkSync(photo, copy);
  assert.equal((await answer({ action: 'local_load' })).id, id);
  await assert.rejects(answer({ action: 'preview', ...briefOf(job) }), /重新添加这个文件/);
  await answer({ action: 'local_attach', id });
  assert.ok((await answer({ action: 'preview', ...briefOf(job) })).token);
  // Taking the photo again replaces the link and leaves the seller's file behind it in place.
  assert.ok(existsSync(join(root, '正面.jpg')));
});

test('a damaged draft is kept, and a new one begins', async t => {
  const { root, answer, id } = await openDraft(t);
  const folder = join(root, 'runtime/image-prompt-local', id);
  // JSON that breaks off in the middle, so it can't be parsed.
  writeFileSync(join(folder, 'draft.json'), '{"id":');
  const fresh = await answer({ action: 'local_load' });
  assert.notEqual(fresh.id, id);
  const kept = readdirSync(folder).find(name => name.includes('.damaged-')) ?? '';
  assert.match(fresh.notice ?? '', new RegExp(kept));
  // The notice comes once, with the load that found the damage. The next load opens the new draft
  // without it.
  assert.equal((await answer({ action: 'local_load' })).notice, undefined);
});
