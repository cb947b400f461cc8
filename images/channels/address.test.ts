import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ARK, JIMENG } from '../../contract/service-addresses.ts';
import { endpoint, requireOfficialHost } from './address.ts';

const UNSAFE = [
  'http://ark.cn-beijing.volces.com/api/v3',
  'https://user:password@ark.cn-beijing.volces.com/api/v3',
  'https://ark.cn-beijing.volces.com/api/v3?to=elsewhere',
  'https://ark.cn-beijing.volces.com/api/v3?',
  'https://ark.cn-beijing.volces.com/api/v3#part',
  'ark.cn-beijing.volces.com/api/v3',
  '',
  undefined,
];

test('an address is stored without its last slashes, and only when it has nothing but a host and a path', () => {
  assert.equal(endpoint(`${ARK.address}//`), ARK.address);
  assert.equal(endpoint('https://images.example/'), 'https://images.example');
  for (const url of UNSAFE) assert.throws(() => endpoint(url), /图片接口需为/, url);
});

test('a key goes only to the official host of its protocol', () => {
  const ask = (protocol: string, base_url?: string) =>
    requireOfficialHost({ protocol, base_url } as { protocol: string; base_url: string });
  for (const protocol of ['ark_seedream_5_flash', 'seedream_images_v3'])
    assert.equal(ask(protocol, ARK.address).href, ARK.address);
  assert.equal(ask('jimeng46_cv', JIMENG.address).host, 'visual.volcengineapi.com');

  const foreign = [
    ...UNSAFE,
    JIMENG.address,
    'https://ark.cn-beijing.volces.com.example/api/v3',
    'https://ark.cn-beijing.volces.com:8443/api/v3',
  ];
  for (const url of foreign) assert.throws(() => ask('ark_seedream_5_flash', url), /不是官方提供方地址/, url);
  assert.throws(() => ask('jimeng46_cv', ARK.address), /不是官方提供方地址/);
});
