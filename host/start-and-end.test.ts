/*
 * Checks by a table of cases which addresses `pageAddress` lets through.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageAddress } from './start-and-end.ts';

test('only a developer can use another page address, and only on this machine', () => {
  // A case without a third element expects `undefined`. The host `localhost.example.com` shows
  // that a name merely beginning with localhost isn't enough.
  const cases: [address: string | undefined, packaged: boolean, used?: string][] = [
    ['http://localhost:5173/', false, 'http://localhost:5173/'],
    ['http://localhost:5173/', true],
    ['http://localhost.example.com/', false],
    ['https://example.com/', false],
    ['not an address', false],
    [undefined, false],
  ];
  for (const [address, packaged, used] of cases) assert.equal(pageAddress(address, { packaged }), used);
});
