/*
 * Runs imagesFor against a local server that decides by the start of a path how a picture arrives:
 * large, late, redirected, damaged, endless or not at all. The tests share that server, the list
 * of paths it was asked for, one temporary folder and one offer id. They therefore empty the list
 * before they count requests, and files of earlier tests stay in the folder.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import sharp from 'sharp';
import { type LocalHosts, openLocalHosts } from '../tests/setup/local-hosts.ts';
import { imagesFor, pictureFolder } from './pictures.ts';

const MEGABYTE = 1024 * 1024;
const address = (path: string) => `https://cbu01.alicdn.com/${path}`;

const root = mkdtempSync(join(tmpdir(), 'offer-pictures-'));
const asked: string[] = [];
/**
 * Called at each request, before it is answered, so a test can let time pass with it.
 */
let whenAsked = () => {};
let hosts: LocalHosts;
let jpeg: Buffer;
let gif: Buffer;

before(async () => {
  const square = sharp({ create: { width: 20, height: 20, channels: 3, background: '#c96' } });
  [jpeg, gif] = await Promise.all([square.clone().jpeg().toBuffer(), square.clone().gif().toBuffer()]);
  hosts = await openLocalHosts(({ url = '' }, response) => {
    asked.push(url);
    whenAsked();
    void answer(decodeURI(url).slice(1), response);
  });
});

after(async () => {
  await hosts.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

/** `3MB/name` is a picture of this size, `late/name` comes after a while. */
async function answer(path: string, response: ServerResponse): Promise<void> {
  const [, size] = /^(\d+)MB\//.exec(path) ?? [];
  const [, redirects] = /^moved(\d)\//.exec(path) ?? [];
  // `moved3/c` leads to `/moved2/c` and on to `/moved0/c`, which is answered with a picture: three
  // redirects. The 7 characters cut off are `moved3/`, so the count must stay a single digit.
  if (redirects && redirects !== '0')
    return void response
      .writeHead(302, { Location: `/moved${Number(redirects) - 1}/${path.slice(7)}` })
      .end();
  if (path.startsWith('away/'))
    return void response.writeHead(302, { Location: 'https://elsewhere.example/a.jpg' }).end();
  // The response is never ended, so only the reader can finish it.
  if (path.startsWith('endless/')) return void response.write(jpeg);
  if (path.startsWith('gone/')) return void response.writeHead(404).end('Not found');
  // `late/10` has 7 characters and comes after 5 ms, `late/9` has 6 and takes 30. Later pictures
  // thus overtake earlier ones, while the result must keep their order.
  if (path.startsWith('late/')) await pause(path.length % 7 ? 30 : 5);
  if (path.startsWith('gif/')) return void response.end(gif);
  if (path.startsWith('broken/')) return void response.end(jpeg.subarray(0, jpeg.length / 2));
  // What follows a picture in its file changes nothing but its size and its digest.
  const picture = Buffer.concat([jpeg, Buffer.from(path.startsWith('same/') ? 'same' : path)]);
  response.write(picture);
  // Fills up to exactly the size named, counting what was written already: `20MB/a` is 20 MB to
  // the byte.
  response.end(size && Buffer.alloc(Number(size) * MEGABYTE - picture.length));
}

function fetched(
  primary: string[],
  others: { sku?: string[]; detail?: string[] } = {},
  signal?: AbortSignal,
) {
  const { sku = [], detail = [] } = others;
  const images = { primary: primary.map(address), sku: sku.map(address), detail: detail.map(address) };
  return imagesFor({ id: '731245008812', images }, root, signal);
}

test('a picture that can’t be had or used is left out, and all others are kept', async () => {
  // Twelve addresses give eleven entries: `20MB/a` comes again among the SKU pictures and counts
  // only where it was first.
  const { images, omitted, image_summary } = await fetched(['20MB/a', '21MB/b', 'moved3/c', 'moved4/d'], {
    sku: ['same/e', 'same/f', '20MB/a', 'gone/g'],
    detail: ['gif/h', 'broken/i', 'away/j', 'k'],
  });
  assert.deepEqual(
    images.map(({ kind, url, status }) => [kind, url.slice(address('').length), status]),
    [
      ['primary', '20MB/a', 'saved'],
      ['primary', '21MB/b', 'failed'],
      ['primary', 'moved3/c', 'saved'],
      ['primary', 'moved4/d', 'failed'],
      ['sku', 'same/e', 'saved'],
      ['sku', 'same/f', 'saved'],
      ['sku', 'gone/g', 'failed'],
      ['detail', 'gif/h', 'failed'],
      ['detail', 'broken/i', 'failed'],
      ['detail', 'away/j', 'failed'],
      ['detail', 'k', 'saved'],
    ],
  );
  assert.deepEqual(omitted, ['主图 2 张下载失败', 'SKU图 1 张下载失败', '详情图 3 张下载失败']);
  const { total, saved, failed, limited } = image_summary;
  assert.deepEqual([total, saved, failed, limited], [11, 5, 6, 0]);

  const [box, , , , one, other] = images;
  assert.equal(box?.size, 20 * MEGABYTE);
  // Equal bytes under two addresses share one file, yet both count as saved: five saved pictures,
  // four files.
  assert.equal(one?.name, other?.name);
  // Holds only while no other test has saved pictures for this offer, so this test has to stay the
  // first.
  const files = readdirSync(pictureFolder(root, '731245008812'));
  assert.deepEqual(files.toSorted(), [...new Set(images.flatMap(({ name }) => name || []))].toSorted());
  assert.equal(one?.name, `${createHash('sha256').update(jpeg).update('same').digest('hex')}.jpg`);
  await assert.rejects(
    imagesFor({ id: '../1', images: { primary: [], sku: [], detail: [] } }, root),
    /编号无效/,
  );
});

test('an offer keeps its first 200 pictures, and 300 MB of them', async () => {
  asked.length = 0;
  const many = Array.from({ length: 230 }, (_, index) => `late/${index}`);
  // Of 231 pictures the first fails and takes no place from the others: 200 are saved, and the
  // last 30, from index 201 on, are never asked for.
  const kept = await fetched(['gone/a', ...many]);
  assert.deepEqual(kept.omitted, ['主图 1 张下载失败', '图片太多，没有保存最后 30 张']);
  assert.equal(
    kept.images.findIndex(({ status }) => status === 'limited'),
    201,
  );
  assert.equal(asked.length, 201);

  // Sixteen of these make 288 MB. The seventeenth would make 306, so it is dropped after its
  // download, but the small one behind it still fits.
  const large = Array.from({ length: 17 }, (_, index) => `18MB/${index}`);
  const { image_summary, images } = await fetched([...large, 'small']);
  assert.deepEqual([image_summary.saved, image_summary.limited], [17, 1]);
  assert.deepEqual([images[16]?.status, images[17]?.status], ['limited', 'saved']);
});

test('a site from which no picture comes isn’t asked for all of them', async t => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  asked.length = 0;
  const silent = Array.from({ length: 100 }, (_, index) => `gone/${index}`);
  // Each request moves the clock on by 10 seconds. After six of them a minute has gone by without
  // a saved picture, and no further download begins; the limit of 12 leaves room for those already
  // on their way.
  whenAsked = () => t.mock.timers.setTime(Date.now() + 10_000);
  t.after(() => {
    whenAsked = () => {};
  });
  const { images, omitted } = await fetched(silent);
  assert.deepEqual([images.length, omitted], [100, ['主图 100 张下载失败']]);
  assert.ok(asked.length < 12, `${asked.length}`);
});

test('a picture that never ends is given up when the seller logs out', { timeout: 5000 }, async () => {
  asked.length = 0;
  const session = new AbortController();
  const reading = fetched(['endless/a', 'b'], {}, session.signal);
  // Both requests must have arrived before the abort, so that it meets a download that is under
  // way.
  while (asked.length < 2) await pause(5);
  session.abort(new Error('采集已停止'));
  await assert.rejects(reading, /采集已停止/);
});
