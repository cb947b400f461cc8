/*
 * Checks the first order of the rows and how later changes keep it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { keptGroups, sortedGroups } from './row-order.ts';

const row = (id: string, value1: string, issues = '') => ({ id, value1, issues });

test('rows with the same value are together, those with issues first, and empty values never share a cell', () => {
  const rows = [
    row('a', '红'),
    row('b', ''),
    row('c', '蓝'),
    row('d', '红'),
    row('e', ''),
    row('f', '蓝', '缺图'),
  ];
  // f has an issue and takes c along; b and e are both empty but stay apart.
  assert.deepEqual(sortedGroups(rows), [['c', 'f'], ['a', 'd'], ['b'], ['e']]);
});

test('rows keep their places, also when they come back, and a shared cell is split when its values differ', () => {
  const before = [['a', 'b', 'c'], ['d'], ['gone']];
  const rows = [row('new', '红'), row('a', '红'), row('b', '红'), row('c', '蓝'), row('d', '蓝', '缺图')];
  const kept = keptGroups(before, rows, false);
  // c and d are both 蓝, but without mayJoin they stay apart; “gone” has no row and keeps its
  // place.
  assert.deepEqual(kept, [['a', 'b'], ['c'], ['d'], ['gone'], ['new']]);
  const later = [...rows, row('gone', '蓝')];
  assert.deepEqual(keptGroups(kept, later, true), [['a', 'b'], ['c', 'd', 'gone'], ['new']]);
});
