/*
 * Draws in real hidden pages and checks both the pictures that come back and the errors. The first
 * test runs several drawings at once and decodes each PNG. The second goes through the ways a
 * drawing can fail: by its script, by its result, by a request and by taking too long.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import sharp from 'sharp';
import { testDesktop } from './test-desktop.ts';

const desktop = testDesktop();

/** Fills the page with one colour. */
const FILL = `async color => {
  const canvas = Object.assign(document.createElement('canvas'), { width: innerWidth, height: innerHeight });
  const pen = canvas.getContext('2d');
  pen.fillStyle = color;
  pen.fillRect(0, 0, innerWidth, innerHeight);
  return { picture: canvas.toDataURL(), color };
}`;

test('several drawings at a time each get their own size', async () => {
  // Sizes and colours all differ, so a result that reached the wrong caller would be noticed.
  const wanted = [
    { argument: '#ff0000', width: 1024, height: 1024, pixel: [255, 0, 0] },
    { argument: '#00ff00', width: 750, height: 1000, pixel: [0, 255, 0] },
    { argument: '#0000ff', width: 1, height: 1, pixel: [0, 0, 255] },
  ];
  const drawings = await Promise.all(wanted.map(drawing => desktop.draw({ ...drawing, script: FILL })));
  for (const [index, { picture, measures }] of drawings.entries()) {
    const { data, info } = await sharp(picture).removeAlpha().raw().toBuffer({ resolveWithObject: true });
    const { width, height, pixel, argument } = wanted[index] ?? assert.fail();
    assert.deepEqual(measures, { color: argument });
    // Without alpha, a pixel is three bytes, so the last three are the bottom right corner. A
    // picture that is filled only in part would fail here.
    assert.deepEqual([info.width, info.height, ...data.subarray(-3)], [width, height, ...pixel]);
  }
});

test('a failed drawing gives its reason', async () => {
  const size = { width: 10, height: 10, argument: null };
  // The second script can't be parsed, so its error comes from the browser and not from the catch
  // inside the page. The fifth returns an untouched canvas, which is 300×150 by default and not
  // the 10×10 that was asked for.
  const failures: [string, RegExp][] = [
    [`() => { throw new Error('缺少图片'); }`, /^图片绘制失败：缺少图片$/],
    ['() => {', /图片绘制失败：SyntaxError/],
    [`() => ({ picture: 'data:text/plain,' })`, /没有得到PNG图片/],
    ['() => null', /没有得到PNG图片/],
    [`() => ({ picture: document.createElement('canvas').toDataURL() })`, /尺寸应为 10×10，得到 300×150/],
    [`() => fetch('http://127.0.0.1/')`, /Failed to fetch/],
  ];
  for (const [script, message] of failures)
    await assert.rejects(desktop.draw({ ...size, script }), { message });
  const told = `() => { throw Object.assign(new Error('放不下'), { details: { reason: 'text_overflow' } }); }`;
  await assert.rejects(desktop.draw({ ...size, script: told }), { details: { reason: 'text_overflow' } });
  // The first script blocks its page and the second just never settles. The limit has to end both.
  for (const script of ['() => { for (;;); }', '() => new Promise(() => {})']) {
    await assert.rejects(desktop.draw({ ...size, script, timeoutMs: 200 }), { message: '图片绘制超时' });
  }
});
