/*
 * Checks how failures become texts for the seller, how secrets are hidden in them and how the
 * errors of several SKUs are grouped. A fake bridge puts each command it gets into `reports`,
 * which shows whether a failure was also logged.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { classifyFeishuError, groupErrorLines, groupedErrorText, userErrorText } from './error-text.ts';

const reports: unknown[] = [];

beforeEach(() => {
  reports.length = 0;
  const invoke = async (...command: unknown[]) => reports.push(command);
  Object.assign(window, { listingApp: { invoke } });
});

const TIMEOUT = '操作超时，请查看运行记录并核对后重试。';

test('a failure text becomes what the user can act on', () => {
  // A string must match exactly, a pattern only in part. Indexes count from 0 in the failure and
  // from 1 in the shown text, so skus[2] becomes 第3条. The name in my_value1 stays, because an
  // underscore is no word boundary. Digits count as the Feishu code only when they stand alone and
  // unquoted: 1210015 and “21001” don't.
  const cases: [failure: unknown, shown: string | RegExp][] = [
    ["Error invoking remote method 'sidecar:invoke': Error: timed out", TIMEOUT],
    ['Error: 商品正在处理中，请稍后再试', '商品正在处理中，请稍后再试'],
    ['skus[2].price must be positive', '第3条SKU的售价 must be positive'],
    ['skus.0.value1: 不能为空；value2 重复', '第1条SKU的规格一: 不能为空；规格二 重复'],
    ['my_value1: 保持原样', 'my_value1: 保持原样'],
    ['request to x failed, ECONNRESET', /网络/],
    ['Something broke, token=abc', /^操作没有完成/],
    ['服务拒绝了 token=abc', '服务拒绝了 token=[已隐藏]'],
    ['Error: SKU facts changed since this plan version', /请更新SKU规格方案/],
    [
      '选择颜色【红】：目标未进入稳定可点击区域，已保留页面；诊断={"rect":{"x":1},"hit":"DIV.mask"}',
      /^选择颜色【红】没有成功。[^{]*再读取一次$/,
    ],
    [undefined, ''],
    ['助手服务退出(代码 3)', /中断过.*未知/],
    ['不支持的命令：builder.add_images', /版本较旧.*请先更新/],
    ['软件没有完全启动，可能被安全软件拦截', '软件没有完全启动，可能被安全软件拦截'],
    ['code 21001', /没有访问权限/],
    ['单号 1210015 不存在', '单号 1210015 不存在'],
    ['SKU编码“21001”：重复用于第 1、2 个SKU', 'SKU编码“21001”：重复用于第 1、2 个SKU'],
    ['Feishu: Access Denied', /没有访问权限/],
    ['Access Denied', /^操作没有完成/],
    ['lark says app_secret is invalid', /App Secret 不正确/],
    ['飞书返回 invalid link', /^飞书链接无效。/],
  ];
  for (const [failure, shown] of cases) {
    const text = userErrorText(failure);
    if (typeof shown === 'string') assert.equal(text, shown);
    else assert.match(text, shown);
  }
  // Only a proxy failure is reported, and none of the cases above is one.
  assert.deepEqual(reports, []);
});

test('a proxy that fails is explained, and reported with its own words', () => {
  assert.match(
    userErrorText('net::ERR_PROXY_CONNECTION_FAILED at x'),
    /^这台电脑设置了代理，.*"使用代理服务器"$/,
  );
  // Nothing is awaited before this check, so the report must reach the bridge during the call
  // itself.
  assert.deepEqual(reports, [
    [
      'ui.error.log',
      { region: '网络提示', message: 'net::ERR_PROXY_CONNECTION_FAILED at x', stack: '', componentStack: '' },
    ],
  ]);
  assert.match(userErrorText('connection to the proxy refused'), /代理连不上/);
  // The proxy pattern doesn't reach across a line break, so the word "fetch" decides and the
  // network hint is shown.
  assert.match(userErrorText('proxy ok\nbut fetch failed'), /网络/);
});

test('a raw failure text never shows a secret', () => {
  const { message, raw } = classifyFeishuError('HTTP 400 app_secret=abc123, retry');
  // The text names neither Feishu nor its code, so it has no known kind. Its secret must be masked
  // all the same.
  assert.equal(message, null);
  assert.doesNotMatch(raw, /abc123/);
});

test('SKUs that fail alike are counted once each', () => {
  const { items, groups } = groupErrorLines(
    '第1条SKU的售价：不能为空；第2条SKU的售价：不能为空\n第2条SKU的售价:不能为空；标题太长；第4条SKU的库存：不能为空',
  );
  assert.equal(items.length, 5);
  // SKU 2 has the same price error twice, once with a half-width colon. Both fall under one key,
  // and SKU numbers are kept in a set, so the count is 2 and not 3. An error of a single SKU keeps
  // its own line.
  assert.deepEqual(groups, ['2条SKU的售价：不能为空', '标题太长', '第4条SKU的库存：不能为空']);
  // In a list, a known field gets its label, an unknown key stays as it is and an empty item is
  // dropped.
  assert.deepEqual(
    groupErrorLines([
      { field: 'price', message: '不能为空' },
      'other_key：保留',
      { field: 'skus[0].stock', message: '太少' },
      '',
    ]).groups,
    ['售价：不能为空', 'other_key：保留', '第1条SKU的库存：太少'],
  );
  // 600 characters are cut to 499 plus the ellipsis, which makes the limit of 500.
  const long = groupedErrorText('长'.repeat(600));
  assert.equal(long, `${'长'.repeat(499)}…`);
});
