/*
 * Checks which wished page addresses `pageAddress` accepts and which it turns into undefined.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageAddress } from './program.ts';

test('only a developer may name another page, and only one on this machine', () => {
  // A case without a third entry expects undefined. `localhost.example.com` only begins like this
  // machine's name.
  const cases: [wished: string | undefined, packaged: boolean, address?: string][] = [
    ['http://localhost:5173/', false, 'http://localhost:5173/'],
    ['http://localhost:5173/', true],
    ['http://localhost.example.com/', false],
    ['https://example.com/', false],
    ['not an address', false],
    [undefined, false],
  ];
  for (const [wished, packaged, address] of cases) assert.equal(pageAddress(wished, { packaged }), address);
});
