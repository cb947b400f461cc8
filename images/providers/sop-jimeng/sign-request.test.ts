/*
 * Signs one request for each of the two services and compares the results with fixed signatures.
 * `index.test.ts` expects the same two values by way of the callers, so a failure only there
 * points to how they build their requests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { textDigest } from '../../../platform/digest.ts';
import { signRequest } from './sign-request.ts';

/**
 * Must be the same moment as `key.at`: the header is signed as given, while `signRequest` writes
 * `at` into the signed text and the scope.
 */
const TIME = '20261230T120000Z';
const UNSIGNED = 'UNSIGNED-PAYLOAD';
const key = { at: new Date('2026-12-30T12:00:00Z'), keyId: 'AK', secret: 'SK' };
const visual = { ...key, algorithm: 'HMAC-SHA256', region: 'cn-north-1', service: 'cv' } as const;
const storage = { ...key, algorithm: 'TOS4-HMAC-SHA256', region: 'cn-beijing', service: 'tos' } as const;

test('requests have the signatures that the services expect', () => {
  const query = 'https://visual.volcengineapi.com/?Action=CVSync2AsyncGetResult&Version=2022-08-31';
  const payload = textDigest('{"req_key":"x"}');
  // No `host` is given here; `signRequest` adds it and sorts the names, hence
  // `host;x-content-sha256;x-date`.
  const task = signRequest(visual, {
    method: 'POST',
    url: new URL(query),
    headers: { 'x-date': TIME, 'x-content-sha256': payload },
    payload,
  });
  assert.equal(task.signature, 'b696be5b416378713e36bd030540978f93bfd4471e552f757d05310dcd6f407f');
  assert.equal(
    task.authorization,
    `HMAC-SHA256 Credential=AK/20261230/cn-north-1/cv/request, SignedHeaders=host;x-content-sha256;x-date, Signature=${task.signature}`,
  );

  const object = signRequest(storage, {
    method: 'HEAD',
    url: new URL('https://buck.tos-cn-beijing.volces.com/a/b'),
    headers: { 'x-tos-date': TIME, 'x-tos-content-sha256': UNSIGNED },
    payload: UNSIGNED,
  });
  assert.equal(object.signature, '543d3f8d979a78b0ea7f4a475a3bd5b7cc2b332ca28a6729de8accbcb025245b');
});
