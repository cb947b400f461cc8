/*
 * Checks the digests of values, texts and files, using real files and the real reading thread. The
 * last two tests depend on timing and on shared state: one changes a file during a read, the other
 * breaks the thread that all reads share.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { Worker } from 'node:worker_threads';
import {
  bytesDigest,
  canonicalDigest,
  currentDigest,
  fileDigests,
  textDigest,
  writtenDigest,
} from './digest.ts';

const ABC = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad';

test('the order of the keys changes only the written digest, not the canonical one', () => {
  // The canonical digest also ignores `price`, because its value is undefined.
  const built = { sku: [{ name: '红', id: 2 }, 1], price: undefined, a: { c: null, b: '"' } };
  const copied = { a: { b: '"', c: null }, sku: [{ id: 2, name: '红' }, 1] };
  assert.equal(canonicalDigest(built), canonicalDigest(copied));
  assert.notEqual(writtenDigest(built), writtenDigest(copied));
  assert.equal(
    canonicalDigest(built),
    textDigest('{"a":{"b":"\\"","c":null},"sku":[{"id":2,"name":"红"},1]}'),
  );
  assert.notEqual(canonicalDigest([1, 2]), canonicalDigest([2, 1]));
});

test('a text has the digest of its UTF-8 bytes', () => {
  assert.equal(textDigest('abc'), ABC);
  assert.equal(bytesDigest(Buffer.from('abc')), ABC);
  assert.equal(textDigest('商品'), bytesDigest(Buffer.from('商品')));
});

test('a file that changes while it is read has no digest yet', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'digest-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'photo.png');
  writeFileSync(file, 'half');
  // The call notes the file's state before it first waits, so it knows the 4 bytes of "half". The
  // 3 bytes written next no longer match that state, whichever content the thread reads.
  const reading = currentDigest(file);
  writeFileSync(file, 'abc');
  assert.equal(await reading, undefined);
  assert.equal(await currentDigest(file), ABC);
});

test('files are read again after the thread that reads them has failed', async t => {
  const file = import.meta.filename;
  const [digest] = await fileDigests([file]);
  // The first read has already started the shared thread. This stops it and reports an error in
  // its place, which rejects the waiting request and forgets the thread, so the last read has to
  // start a new one.
  const send = t.mock.method(Worker.prototype, 'postMessage', function (this: Worker) {
    this.terminate();
    this.emit('error', new Error('out of memory'));
  });
  await assert.rejects(fileDigests([file]), /out of memory/);
  send.mock.restore();
  assert.deepEqual(await fileDigests([file]), [digest]);
});
