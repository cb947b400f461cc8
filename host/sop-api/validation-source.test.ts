/*
 * Checks that at most one product becomes the validation source, and that a doubtful creation is
 * not repeated. The first test goes through the refusals, then lets two products compete and
 * repeats the request for the winner. The second lets the creation end in an error and tries
 * again. Both count the commits that reached the sidecar.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageOf } from '../../platform/failure.ts';
import { fromTable, fromTemplate, prepareProduct } from '../../workbench/preparation/test-bound-product.ts';
import { openService } from './test-service.ts';

test('only one product ever becomes the validation source, also when two are asked for at once', async t => {
  const opened = await openService(t);
  const { service, route, sent, seller, questions, checked } = opened;
  const first = await prepareProduct(opened, opened => fromTable(opened, '保温杯'));
  const second = await prepareProduct(opened, opened => fromTable(opened, '玻璃杯'));
  const prepare = ({ id, revision }: typeof first, confirmed = true) =>
    service.prepareValidationSource(id, { revision, confirmed });
  const status = ({ id }: { id: string }) => service.validationSourceStatus(id);

  // Neither of these two has rows from a source table, so both fail the check of the matrix
  // although they are checked.
  const template = await prepareProduct(opened, fromTemplate);
  const listing = await checked('without-product');
  for (const job of [template, listing])
    assert.partialDeepStrictEqual(await status(job), {
      ready: false,
      reason: 'M4来源矩阵未ready或来源映射已变化',
    });
  await assert.rejects(prepare(template), /M4来源矩阵/);
  await assert.rejects(prepare(first, false), /需要明确确认/);
  assert.partialDeepStrictEqual(await status(first), { ready: true, revision: first.revision });
  // All refusals so far came before the seller was asked.
  assert.deepEqual(questions, []);

  const bound = await prepareProduct(opened, opened => fromTable(opened, '焖烧杯'));
  const { revision } = bound;
  // Binding for its own rounds moves the product out of `checked`, which bars it from becoming the
  // source.
  await route('POST', `listing-jobs/${bound.id}/prepare-bind`, { revision, confirmed: true });
  await assert.rejects(prepare(bound), /尚未完成预检/);

  seller.answer = async () => false;
  await assert.rejects(prepare(first), /用户未确认身份绑定准备/);
  seller.answer = async () => true;
  // Both share one turn. The second product enters it first, so the first one finds a source when
  // its turn comes.
  const [source, refused] = await Promise.all([prepare(second), prepare(first).catch(messageOf)]);
  assert.partialDeepStrictEqual(source, {
    bind_ready: true,
    source_capture: { source_job_id: second.id },
  });
  assert.equal(refused, 'staging validation仅允许创建一条Feishu任务');
  assert.partialDeepStrictEqual(await status(first), { ready: false });
  assert.partialDeepStrictEqual(await prepare(second), { idempotent: true });
  assert.partialDeepStrictEqual(await status(second), { ready: true, idempotent: true });
  // One commit is from the ordinary binding of `bound`, the other from `second`. Its repetition
  // sent none.
  assert.equal(sent('builder.sop_prepare_commit'), 2);
});

test('a validation source whose record may exist is never created again', async t => {
  const opened = await openService(t);
  const { service, sent, script } = opened;
  const { id, revision } = await prepareProduct(opened, fromTable);
  const prepare = () => service.prepareValidationSource(id, { revision, confirmed: true });
  script({ rules: [{ type: 'builder.sop_prepare_commit', do: 'fail_after', message: '连接超时' }] });
  await assert.rejects(prepare(), /连接超时/);
  // The failed attempt has already marked the job as a source that is still pending, so this one
  // is refused before any request.
  await assert.rejects(prepare(), /结果未知.*禁止重试/);
  assert.partialDeepStrictEqual(await service.validationSourceStatus(id), { ready: false });
  assert.equal(sent('builder.sop_prepare_commit'), 1);
});
