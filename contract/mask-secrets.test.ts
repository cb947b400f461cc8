import assert from 'node:assert/strict';
import { test } from 'node:test';
import { maskSecrets } from './mask-secrets.ts';

test('secrets are hidden wherever a text carries them, and the text around them stays', () => {
  const inner = JSON.stringify({ api_key: 'k"1', note: 'kept' });
  const cases: [text: string, masked: string][] = [
    ['Authorization: Bearer abc.def, next', 'Authorization: [已隐藏], next'],
    ['authorization=Basic dXNlcg== tail', 'authorization=[已隐藏] tail'],
    ['api-key=12345,rest', 'api-key=[已隐藏],rest'],
    ['App Secret: s3cret; done', 'App Secret: [已隐藏]; done'],
    ['Cookie: a=1; b=2\nsecond line', 'Cookie: [已隐藏]\nsecond line'],
    ['{"feishu_app_secret":"a \\" b","name":"x"}', '{"feishu_app_secret":"[已隐藏]","name":"x"}'],
    ["{'client_secret': 'a b', x: 1}", "{'client_secret': '[已隐藏]', x: 1}"],
    ['sent bearer eyJhbGciOi.J9 twice', 'sent bearer [已隐藏] twice'],
    ['SecretAccessKey=abc/def+1 end', 'SecretAccessKey=[已隐藏] end'],
    ['{"password":"cut off in the mid', '{"password":"[已隐藏]"'],
    [JSON.stringify({ text: 'token: "a b" end' }), JSON.stringify({ text: 'token: "[已隐藏]" end' })],
    ["{'token': 'cut off in the mid", "{'token': '[已隐藏]'"],
    ["{'Cookie': 'a=1; b=2'}", "{'Cookie': [已隐藏]"],
    ["password=b'a b' end", "password='[已隐藏]' end"],
    ["SecretStr: token=SecretStr('a b')", "SecretStr: token='[已隐藏]')"],
    ['{"token":["abc","def"],"n":1}', '{"token":[已隐藏],"n":1}'],
    ['{"api_key":{"value":"abc"},"n":1}', '{"api_key":[已隐藏],"n":1}'],
    ['App Secret：abc 密码：def', 'App Secret：[已隐藏] 密码：[已隐藏]'],
    ['Authorization: Token abc, next', 'Authorization: [已隐藏], next'],
    ['https://user:abc@proxy:8080/x', 'https://user:[已隐藏]@proxy:8080/x'],
    ['sk-proj-Ab1_cdefghijklmnopqrst-9 is wrong', '[已隐藏] is wrong'],
    ['sent eyJhbGciOi.eyJzdWIi.c2ln-_x, twice', 'sent [已隐藏], twice'],
    ['deploy --access-token abc --name x', 'deploy --access-token [已隐藏] --name x'],
    ["args: [ '--token', 'abc' ]", "args: [ '--token', '[已隐藏]' ]"],
    ['https://a.example/b?key=abc', 'https://a.example/b?key=[已隐藏]'],
    [
      'https://a.example/b.png?X-Amz-Signature=abc ended',
      'https://a.example/b.png?X-Amz-Signature=[已隐藏] ended',
    ],
    ['http://user:p@ss@proxy:8080/x', 'http://user:[已隐藏]@proxy:8080/x'],
    [
      '密钥 AKLTabcdefgh1234== 无效，API Key（abcdefgh12345678）已停用',
      '密钥 [已隐藏] 无效，API Key（[已隐藏]）已停用',
    ],
    ['Incorrect API key provided: abc**yz, see', 'Incorrect API key provided: [已隐藏], see'],
    ...[
      'sk-summer-dress-2025-red-xl 与 sk-69012345678901234567 重复',
      '“密码锁 MS-2025-0301-RED-XL”和“Cookie：巧克力味”缺少图片',
    ].map((text): [string, string] => [text, text]),
    ['--token 不能为空；Invalid SKU provided: A-100', '--token 不能为空；Invalid SKU provided: A-100'],
    ['App Secret：不能为空，请填写', 'App Secret：不能为空，请填写'],
    ['飞书多维表格没有权限 91403', '飞书多维表格没有权限 91403'],
  ];
  for (const [text, masked] of cases) {
    assert.equal(maskSecrets(text), masked);
    // A log line often quotes a text that was masked before.
    const quoted = JSON.stringify({ text: `${masked}\nnext line` });
    assert.equal(maskSecrets(quoted), quoted);
  }

  const nested = maskSecrets(JSON.stringify({ body: inner }));
  assert.deepEqual(JSON.parse(JSON.parse(nested).body), { api_key: '[已隐藏]', note: 'kept' });
});
