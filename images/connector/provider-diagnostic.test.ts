import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ARK } from '../../contract/service-addresses.ts';
import { sanitizeProviderText } from './masked-service-answer.ts';
import { type ProviderFailure, recordProviderDiagnostic } from './provider-diagnostic.ts';

const KEY = 'ark-0123';
const plan = {
  id: 'plan',
  profile: { id: 'flash', protocol: 'ark_seedream_5_flash', base_url: ARK.address, model: 'model' },
};
const slot = {
  id: 'detail-1',
  width: 750,
  height: 1000,
  attempt: { id: 'attempt', body_hash: 'body', input_images: [{ asset_id: 'photo', role: 'primary' }] },
  prompt_bundle: { prompt: '一张图片' },
};

test('the answer of a service is kept without keys, and without what opens an address', () => {
  const cases: [answer: unknown, kept: string][] = [
    [`The key ${KEY} is wrong`, 'The key [REDACTED] is wrong'],
    ['sent Bearer abc.def twice', 'sent Bearer [REDACTED] twice'],
    ['{"api_key":"abc","size":"2K"}', '{"api_key":"[REDACTED]","size":"2K"}'],
    ['Credential=AK/20261230/cv, Signature=0f0f', 'Credential=[REDACTED], Signature=[REDACTED]'],
    [{ request_id: 'abc', n: 1 }, '{"request_id":[REDACTED],"n":1}'],
    ['see https://user:pass@a.example/b.png?X-Tos-Signature=abc#c now', 'see https://a.example/b.png now'],
    ['https://[/ is wrong', '[URL] is wrong'],
    [undefined, '""'],
    ['长'.repeat(2001), '长'.repeat(2000)],
  ];
  for (const [answer, kept] of cases) assert.equal(sanitizeProviderText(answer, ['', KEY]), kept);
});

test('a failure is described without secrets, with what the seller can do', () => {
  const cases: [failure: ProviderFailure, expected: object][] = [
    [
      { body: { size: '2K' }, category: 'authentication_failed', provider_message: `${KEY} refused` },
      {
        width: 2048,
        height: 2048,
        category_label: 'authentication_failed',
        next_action: '检查Ark API Key与账号权限，不自动重试',
        provider_message: '[REDACTED] refused',
      },
    ],
    [{ body: { size: '1776x2368' } }, { width: 1776, height: 2368, category: 'unknown', http_status: null }],
    [{}, { width: 750, height: 1000, category_label: '原因未知', result_state: 'unknown' }],
  ];
  for (const [failure, expected] of cases) {
    const record = recordProviderDiagnostic(plan, slot, { ...failure, secrets: [KEY] });
    assert.partialDeepStrictEqual(record, {
      ...expected,
      endpoint_host: 'ark.cn-beijing.volces.com',
      endpoint_path: '/api/v3/images/generations',
      prompt_length: 4,
      aspect_ratio: 0.75,
      reference_image_count: 1,
    });
  }
});
