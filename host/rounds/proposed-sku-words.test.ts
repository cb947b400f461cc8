/*
 * These tests send requests for SKU words through the real handler, beside a test link that plays
 * the sidecar's stored state. Whatever the handler sends is recorded and answered from that link,
 * so a test can compare the messages with the texts that the link ends up with. One kind of
 * request applies proposed words to the link, the other only previews words for a product and
 * touches no link.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import {
  COLUMN_TOUCHED,
  type LinkPreparation,
  type SharedSkuResult,
  type SkuApplyRequest,
} from '../../contract/rounds/sku-texts.ts';
import { capture } from '../../workbench/rounds/multi-link-sku-input.ts';
import { testBoundProduct } from '../../workbench/rounds/test-bound-product.ts';
import { testLink } from '../../workbench/rounds/test-link.ts';
import { handleMultiLinkSkuPreview } from './proposed-sku-words.ts';

/**
 * 32 lower-case hex digits. The refused ids below differ from this in length or in case.
 */
const HEX = '0123456789abcdef'.repeat(2);
const CANDIDATE = { prefix: '加厚', suffix: '' };
const REQUEST: SkuApplyRequest = {
  mode: 'auto_apply',
  request_id: `sku-auto-${HEX}`,
  auto_id: `sku-auto.${HEX}`,
  plan_id: 'round',
  link_id: 'link-1',
  dimension: 'value1',
  source_digest: 'digest',
  candidate_request_id: `sku-shared.${HEX}`,
  candidate: CANDIDATE,
};
/**
 * What the link must hold for REQUEST to pass: the same words among its candidates, and a receipt
 * with the same candidate request id.
 */
const PROPOSED: Partial<LinkPreparation> = {
  sku_copy_candidates: { value1: [CANDIDATE] },
  candidate_receipts: { value1: { status: 'ready', request_id: REQUEST.candidate_request_id } },
};

/** The host's answer to a request, beside a link that the sidecar keeps. */
function answering(link = testLink([['红'], ['蓝']], PROPOSED)) {
  const sent: Payload[] = [];
  const log: string[] = [];
  // Read at the time of each call, so a test can change both after the handler has been set up.
  const played = { fault: false, result: async (): Promise<unknown> => null };
  const answer = (change: Payload = {}) =>
    handleMultiLinkSkuPreview(
      { type: 'multi_link.sku_preview_request', token: 'line', payload: { ...REQUEST, ...change } as never },
      {
        async send(payload) {
          sent.push(payload);
          if (payload.action === 'v2_provider_result') return played.result();
          // Apart from results and reads, every payload is taken for a commit to the link.
          if (payload.operation === 'get') return link.state();
          return link.commit(payload._trusted_shared_result as SharedSkuResult);
        },
        faults: () => ({ enabled: true, claim: kind => kind === 'sku-apply' && played.fault }),
        log: line => log.push(line),
      },
    );
  return { link, sent, log, played, answer };
}

test('proposed words reach the texts of the link, and the sidecar hears for which line', async () => {
  const { link, sent, log, answer } = answering();
  await answer();
  assert.deepEqual(link.texts(), ['加厚红', '加厚蓝']);
  const ids = { _sku_bridge_token: 'line', _sku_bridge_request_id: REQUEST.request_id };
  // The comparison is partial: payloads may hold more keys than are listed. Both commits have to
  // name revision 1 and the line that asked.
  assert.partialDeepStrictEqual(sent, [
    { operation: 'get' },
    { operation: 'shared_commit', revision: 1, ...ids },
    { operation: 'shared_commit', revision: 1, ...ids },
    { action: 'v2_provider_result', token: 'line', result: { state: 'completed' } },
  ]);
  assert.deepEqual(Object(sent.at(-1)).result.result, {
    dimension: 'value1',
    state: 'applied',
    job: link.job(),
  });
  // The log line has words before its JSON, so parsing starts at the first brace.
  const times = JSON.parse(String(log).slice(String(log).indexOf('{')));
  assert.deepEqual(Object.keys(times), [
    ...['request_id', 'state', 'read_ms', 'preview_ms', 'apply_ms', 'total_ms'],
  ]);
});

test('words that nobody has proposed for this text, or that come too late, change nothing', async () => {
  const proposed = (preparation: Partial<LinkPreparation>) =>
    testLink([['红'], ['蓝']], { ...PROPOSED, ...preparation });
  // 29 characters and the two of the prefix make 31, which is refused as too long.
  const long = testLink([['红'.repeat(29)]], PROPOSED);
  const off = testLink([['红']], PROPOSED);
  off.link.active = false;
  const format = /没有写成/;
  // The first five cases break the form of the request, the next four meet a link that has
  // changed, is switched off or was edited, and the three after them don't match the stored
  // proposal. The last fits the proposal but makes a text too long.
  const cases: [link: typeof off | undefined, change: Payload, message: RegExp | string][] = [
    [undefined, { request_id: `sku-auto-${HEX.slice(1)}` }, format],
    [undefined, { request_id: `sku-auto-${HEX.toUpperCase()}` }, format],
    [undefined, { plan_id: '../round' }, format],
    [undefined, { dimension: 'value3' }, format],
    [undefined, { candidate: null }, format],
    [undefined, { source_digest: 'other' }, /有改动/],
    [undefined, { link_id: 'link-2' }, /有改动/],
    [off, {}, /已停用/],
    [proposed({ draft_change: { value1: true } }), {}, COLUMN_TOUCHED],
    [undefined, { candidate: { prefix: '热卖' } }, 'SKU候选回执与当前列不匹配'],
    [undefined, { candidate_request_id: `sku-shared.${HEX}0` }, 'SKU候选回执与当前列不匹配'],
    [proposed({ sku_copy_candidates: {} }), {}, 'SKU候选回执与当前列不匹配'],
    [long, {}, /规格文字过长/],
  ];
  for (const [given, change, message] of cases) {
    // Undefined selects the default link, which is built anew for each call, so no case sees the
    // changes of another.
    const { link, sent, answer } = answering(given);
    const before = link.texts();
    await answer(change);
    const { state, error } = Object(sent.at(-1)).result;
    // The handler doesn't reject here: the refusal travels to the sidecar as a result.
    assert.equal(state, 'failed');
    if (typeof message === 'string') assert.equal(error, message);
    else assert.match(error, message);
    assert.deepEqual(link.texts(), before);
  }
});

test('a tester can let the words wait for longer than half a minute, and a lost answer is logged', async t => {
  const { link, log, played, answer } = answering();
  played.fault = true;
  played.result = async () => Promise.reject(new Error('助手服务退出(代码 1)'));
  // Only setTimeout is mocked. The real setImmediate below lets waiting promises run before the
  // texts are checked.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const answered = answer();
  // The clock moves right after the call, so the wait must have begun before the handler first
  // yields. It ends at 30,999 + 1 = 31,000 ms.
  t.mock.timers.tick(30_999);
  await new Promise(setImmediate);
  assert.deepEqual(link.texts(), ['红', '蓝']);
  t.mock.timers.tick(1);
  await assert.rejects(answered, /服务退出/);
  // The words were stored before the report failed, and losing its answer doesn't take them back.
  assert.deepEqual(link.texts(), ['加厚红', '加厚蓝']);
  assert.match(String(log), /"state":"completed"/);
});

test('the sidecar hears whether words fit the confirmed product, and nothing else is read or sent', async () => {
  const { job, draft } = testBoundProduct();
  // The undefined mode overwrites 'auto_apply' from REQUEST, which makes this a preview request.
  const request = { mode: undefined, request_id: 'p1', source: capture(job, draft) };
  for (const [prefix, result] of [
    ['耐用', { state: 'completed', preview: { rows: [{ value1: '耐用蓝色' }, { value1: '耐用橙色' }] } }],
    ['2件装', { state: 'failed', error: 'SKU文案规则包含未证实规格事实' }],
  ] as const) {
    const { sent, answer } = answering();
    await answer({ ...request, operations: [{ dimension: 'value1', prefix }] });
    const told = { action: 'v2_provider_result', token: 'line', request_id: 'p1', result };
    // One message in all: the result itself, with no read of the link before it.
    assert.equal(sent.length, 1);
    assert.partialDeepStrictEqual(sent[0], told);
  }
});
