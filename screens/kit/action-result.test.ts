/*
 * Checks which status `classifyActionResult` reads from the value of an action, above all which
 * sign wins when a value carries several.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifyActionResult } from './action-result.ts';

test('the value of an action tells how it went', () => {
  // Mixed values fix the order of the checks: cancelled beats an error, an error beats `ok`, an
  // unknown state beats `ok`, and `state` beats `status`.
  const cases: [result: unknown, status: string][] = [
    [{ cancelled: true, error: 'x' }, 'cancelled'],
    [{ ok: true, error: 'x' }, 'failed'],
    [{ valid: false }, 'failed'],
    [{ state: 'unknown', ok: true }, 'uncertain'],
    [{ state: 'submitting', status: 'completed' }, 'pending'],
    [{ phase: 'downloading' }, 'pending'],
    [{ status: 'blocked' }, 'failed'],
    [{ exported: true }, 'success'],
    [[], 'neutral'],
    [null, 'neutral'],
  ];
  for (const [result, status] of cases) assert.equal(classifyActionResult(result).status, status);
});
