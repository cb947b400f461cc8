/*
 * Checks the `pageAddress` of `start.ts`, which always gives an address: the wished one or the
 * program's own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageAddress } from './start.ts';

test('only a developer may name another page, and only one on this machine', () => {
  const own = 'https://vendara/';
  // Only the first case keeps its wish. A packaged program, a foreign host, unreadable text and a
  // missing wish all end at `own`.
  const cases: [wished: string | undefined, packaged: boolean, address: string][] = [
    ['http://localhost:5173/', false, 'http://localhost:5173/'],
    ['http://localhost:5173/', true, own],
    ['http://localhost.example.com/', false, own],
    ['https://example.com/', false, own],
    ['not an address', false, own],
    [undefined, false, own],
  ];
  for (const [wished, packaged, address] of cases) assert.equal(pageAddress(wished, { packaged }), address);
});
