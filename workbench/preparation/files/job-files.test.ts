/*
 * Checks that a job's attachments are still the files that were added, and that their paths stay
 * in the job's folder. `product` builds a temporary job whose files contain their own names, which
 * is what `attachment` takes the digest of. A test first confirms that the intact files pass, then
 * spoils one and expects a refusal with its name.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Attachment } from '../../../contract/products/attachments.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { noLinks } from '../../../platform/test-system.ts';
import { assertAttachmentsUnchanged, attachmentPath, type JobFiles, jobFolder } from './job-files.ts';

/** A product with two attachments. Each file contains its own name. */
function product(t: TestContext) {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'vendara-')));
  t.after(() => rmSync(root, { recursive: true }));
  const job: JobFiles = {
    id: 'a'.repeat(64),
    preparation: { attachments: ['报价.xlsx', '正面.png'].map(attachment) },
  };
  const folder = jobFolder(root, job.id);
  const files = job.preparation.attachments.map(added => attachmentPath(folder, added));
  for (const [index, file] of files.entries()) {
    mkdirSync(dirname(file), { recursive: true });
    // Writes the name as the content. With any other text the digests wouldn't fit, and the check
    // would fail before a file is spoiled.
    writeAtSameTime(file, job.preparation.attachments[index]?.name ?? '');
  }
  return { root, job, photo: files[1] ?? '' };
}

/** Programs that copy or unpack files can also give them an older time. */
function writeAtSameTime(file: string, text: string): void {
  writeFileSync(file, text);
  utimesSync(file, 1, 1);
}

function attachment(name: string): Attachment {
  return { id: name, name, relative: `inputs/${name}`, sha256: bytesDigest(Buffer.from(name)) };
}

test('an attachment that is not the file that was added is refused by its name', async t => {
  // The first case keeps length and time and changes one letter, so only the digest shows it. The
  // third keeps the bytes and changes only what lies at the path.
  const cases: [name: string, spoil: (photo: string) => void, needsLinks?: boolean][] = [
    ['another byte', photo => writeAtSameTime(photo, '正面.pnG')],
    ['no file', photo => rmSync(photo)],
    [
      'a link to the same bytes',
      photo => {
        renameSync(photo, `${photo}.moved`);
        symlinkSync(`${photo}.moved`, photo);
      },
      true,
    ],
  ];
  for (const [name, spoil, needsLinks] of cases) {
    // Skips just the case with the link where the system can't make one; the other two still run.
    if (needsLinks && noLinks) continue;
    const { root, job, photo } = product(t);
    await assertAttachmentsUnchanged(root, job.id, job.preparation.attachments);
    spoil(photo);
    await assert.rejects(
      assertAttachmentsUnchanged(root, job.id, job.preparation.attachments),
      { message: /^原始附件已变化：“正面.png”/ },
      name,
    );
  }
});

test('an attachment never leads out of the folder of its job', t => {
  const { root, job } = product(t);
  const folder = jobFolder(root, job.id);
  const at = (relative: string) => () => attachmentPath(folder, { ...attachment('a.png'), relative });
  assert.equal(at('inputs/../a.png')(), join(folder, 'a.png'));
  // All three are refused although nothing exists at these paths, so the decision rests on the
  // path alone.
  for (const outside of ['', '../other/a.png', join(root, 'a.png')]) assert.throws(at(outside), outside);
});
