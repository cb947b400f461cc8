/*
 * Checks the question asked before publishing, with three listings on record and different choices
 * of drafts and stores.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Publication } from '../../contract/listings/drafts.ts';
import { type Placement, questionAboutTwins } from './listed-already.ts';

const placed = (code: string, title: string, ...stores: string[]): Placement => ({ code, title, stores });
/**
 * Published nowhere unless the case says otherwise, since `publication` overrides the defaults.
 */
const listed = (code: string, title: string, publication: Partial<Publication>) => ({
  id: code,
  code,
  title,
  state: 'ready',
  publication: { phase: 'success', published_in: [], published_at: '', ...publication },
});

test('a store that has, may have or would get two listings of one title is named, and no other', async () => {
  const records = [
    listed('A', '杯', { published_in: ['STORE01'], unclear_in: ['STORE02'] }),
    listed('B', '杯', {}),
    listed('C', '灯', { published_in: ['STORE03'] }),
  ];
  // Stands in for the host: whatever is invoked, these records are the answer.
  Object.assign(window, { listingApp: { invoke: async () => records } });
  // The choices use short codes and the records long ones, and `杯 ` has a space at its end, yet
  // they must match. A draft's own listing is no twin, so A may go to ST01 again. ST05 is chosen
  // once and isn't named.
  const cases: [chosen: Placement[], said: RegExp | undefined][] = [
    [[placed('B', '杯 ', 'ST01')], /^ST01 已经有这个商品\n/],
    [[placed('B', '杯', 'ST02', 'ST03')], /^ST02 可能已经有这个商品\n请先到店铺后台核对/],
    [[placed('A', '杯', 'ST01', 'ST02')], undefined],
    [[placed('A', '杯', 'ST04'), placed('B', '杯', 'ST04', 'ST05')], /^ST04 会重复上架“杯”\n/],
    [[placed('B', '杯', 'ST01'), placed('D', '灯', 'ST03')], /\nST01 已经有“杯”\nST03 已经有“灯”\n/],
    [[placed('B', '杯', 'ST03'), placed('C', '灯', 'ST03')], undefined],
  ];
  for (const [chosen, said] of cases) {
    const question = await questionAboutTwins(chosen);
    if (said) assert.match(`${question?.title}\n${question?.content}`, said);
    else assert.equal(question, undefined);
  }
});
