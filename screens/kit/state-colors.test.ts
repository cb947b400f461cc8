/*
 * Checks which tone and which word tone a state text gets, above all where several patterns match
 * and their order in the lists decides.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { statusTone, statusWordTone } from './state-colors.tsx';

test('where state words overlap, the graver one decides the colour', () => {
  const cases: [text: string, tone: string, wordTone: string][] = [
    ['未通过', 'error', 'fail'],
    ['待审核', 'warning', 'warn'],
    ['未完成', 'warning', 'warn'],
    ['已暂停', 'warning', 'warn'],
    ['Completed', 'success', 'ok'],
    ['unavailable', 'warning', 'plain'],
    ['空闲', 'neutral', 'ok'],
    ['已取消', 'neutral', 'cancel'],
    ['已错过', 'error', 'cancel'],
    ['已替代', 'neutral', 'plain'],
    ['草稿', 'info', 'plain'],
  ];
  for (const [text, tone, wordTone] of cases)
    assert.deepEqual([statusTone(text), statusWordTone(text)], [tone, wordTone], text);
  // 草稿 matches no word pattern, so the given colour counts: green gives ok.
  assert.equal(statusWordTone('草稿', 'green'), 'ok');
});
