/*
 * Builds a document from awkward input, unpacks it and parses each part as XML, so a part that
 * isn't well-formed fails the test.
 */
import assert from 'node:assert/strict';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { parseXml, XmlElement } from '@rgrove/parse-xml';
import { fromBufferPromise } from 'yauzl';
import { create } from './index.ts';

test('other programs can open the document, whatever the seller has typed', async () => {
  // XML 1.0 allows none of these three: a control character, a noncharacter and half of a
  // surrogate pair.
  const prompt = '第一行 <b> & "\u0007\ufffe\ud800"\r\n\r\n\t  缩进';
  const files = new Map([
    ['01_先看_逐张要求.txt', '1. 主图\n\n【第 1 张 首图】\n画面：正面。'],
    ['制作设置.json', '{"颜色":"红"}'],
    ['制作指令.txt', prompt],
  ]);
  const archive = await fromBufferPromise(await create({ prompt, files }, '/交付/杯子_资料_1234abcd'));
  const parts = new Map<string, XmlElement | null>();
  for await (const entry of archive.eachEntry()) {
    const content = await buffer(await archive.openReadStreamPromise(entry));
    parts.set(entry.fileName, parseXml(content.toString()).root);
  }
  // Four fixed parts and the document itself.
  assert.equal(parts.size, 5);

  const body = parts.get('word/document.xml')?.children[0] as XmlElement;
  const paragraphs = body.children.filter(child => child instanceof XmlElement && child.name === 'w:p');
  const texts = paragraphs.map(one => (one as XmlElement).text);
  // The forbidden characters are gone, the blank line is an empty paragraph, and the tab is an
  // element without text.
  assert.deepEqual(texts.slice(-3), ['第一行 <b> & ""', '', '  缩进']);
  const at = texts.indexOf('主图');
  assert.deepEqual(texts.slice(at, at + 3), ['主图', '第 1 张 首图', '画面：正面。']);
  assert.ok(!texts.join('').includes('颜色'));
});
