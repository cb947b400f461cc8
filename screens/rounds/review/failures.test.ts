/*
 * Checks the list of failures for a round with four links, from the failing states to the exact
 * words the seller reads. It covers titles and images, but not SKU texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testRound } from '../test-round.ts';
import { collectLinkFailures } from './failures.ts';

test('each failure says why and what helps, and only an unclear one speaks of money that may be lost', () => {
  // Used for two images of the first link, which must come out as one entry that names both.
  const refused = { state: 'failed', error: 'Seedream HTTP 400 Refused：请更换图片。' } as const;
  // The advice in this error must not reach the seller: the expected text is the one for the
  // built-in channel.
  const overdue = { state: 'failed', error: '密钥被拒绝：账号已欠费，请到火山方舟充值' } as const;
  // Two things must give no entry: the image that is still being queried, and the whole fourth
  // link, which is switched off. The error of the unknown image must not show up in its reason.
  const round = testRound([
    { title: 'failed', missing: { 1: refused, 2: refused } },
    {
      missing: {
        1: { state: 'unknown', error: 'token=abc123456' },
        2: { state: 'not_found' },
      },
    },
    { missing: { 1: { state: 'querying' }, 2: overdue } },
    { active: false, missing: { 1: refused } },
  ]);
  assert.deepEqual(
    collectLinkFailures(round).map(({ link, place, reason }) => [link, place, reason]),
    [
      [1, '标题', '失败：可以再试一次，或在“高级”里自己填写。'],
      [
        1,
        '主图（图片1、图片2）',
        '失败：图片服务没有接受这张图，请更换图片。没有收费，可以重画，或在“高级”里换成自己的图片。',
      ],
      [
        2,
        '主图（图片1）',
        '结果未知：图片可能已经收费，还没有取回来。软件过几分钟会再取，也可以点“查询”，不会再收费。',
      ],
      [
        2,
        '主图（图片2）',
        '没有找到：图片服务没有上次的结果，上次可能已经收费。可以再画一张，或在“高级”里换成自己的图片。',
      ],
      [
        3,
        '主图（图片2）',
        '失败：软件自带的密钥被拒绝，请联系提供软件的人。没有收费，可以重画，或在“高级”里换成自己的图片。',
      ],
    ],
  );
});
