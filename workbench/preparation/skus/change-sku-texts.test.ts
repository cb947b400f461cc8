/*
 * Runs SKU text changes against an opened test product and checks both the draft's texts and the
 * revision of its preparation. Each test seeds a draft through `withTexts`, then changes it by
 * preview and apply, or through the listing builder's route. An apply needs the token of an
 * earlier preview, and the tests change limits, texts or the connection around these steps to see
 * which results still hold. Faults come from a `between` wrapper around `invoke` or from a script.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../../contract/commands/index.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import type {
  BuilderSkuCopyAction,
  DraftWithCopy,
  SkuCopyCandidates,
  SkuCopyPreview,
} from '../../../contract/skus/texts.ts';
import type { Between } from '../../../host/sop-api/test-service.ts';
import { openProduct } from '../test-opened-product.ts';

/**
 * As a prefix rule this turns `500ml` into `精选500ml`; tests spread it to swap only the prefix.
 */
const RULE = { dimension: 'value1', prefix: '精选', suffix: '', conditions: '' };

/** A product whose draft has these SKU texts. */
async function withTexts(t: TestContext, texts: string[], between?: Between) {
  const product = await openProduct(t, between);
  const { act, builder_id, invoke, route } = product;

  // Saves over the revision it has just read, so it can run again after an apply. Ids come from
  // the position (`s0`, `s1`), so retyped texts belong to the same SKUs as before, and the words
  // recorded for them can still be matched.
  async function type(...texts: string[]): Promise<void> {
    const { id, revision, form } = await invoke('builder.get', { id: builder_id });
    const skus = texts.map((value1, index) => ({ ...emptySku(`s${index}`), value1 }));
    await invoke('builder.save', { id, revision, form: { ...form, spec1: '规格', skus } });
  }
  await type(...texts);
  return {
    ...product,
    type,
    // Goes through both steps, so a rejection may come from the preview or from the apply.
    // `restore` requests take this path too.
    async apply(request: Payload) {
      const { token } = await act<SkuCopyPreview>('sku_copy_preview', request);
      return act('sku_copy_apply', { token });
    },
    // Reads the builder's draft, not the product's record, so it shows what was really saved.
    async texts() {
      const { form } = await invoke('builder.get', { id: builder_id });
      return form.skus?.map(({ value1 }) => value1);
    },
    /** As the listing builder asks for the draft. */
    copy: (action: BuilderSkuCopyAction, payload: Payload = {}) =>
      route<DraftWithCopy>('POST', 'builder-sku-copy', { builder_id, action, ...payload }),
  };
}

test('words around the SKU texts of a product are applied, and typed texts stay under the next ones', async t => {
  const { apply, read, texts, type, restart } = await withTexts(t, ['500ml', '800ml']);
  await apply({ rules: [RULE] });
  assert.deepEqual(await texts(), ['精选500ml', '精选800ml']);
  const { preparation } = await read();
  assert.deepEqual([preparation.revision, preparation.status], [1, '待确认']);
  assert.equal(preparation.copy_skills?.sku_copy?.adopted?.value[0]?.value1, '精选500ml');

  await restart();
  // The seller edits the text with the applied prefix still in it. The next apply must take `精选`
  // off before it adds `热卖`: `精选550ml` becomes `热卖550ml`, not `热卖精选550ml`.
  await type('精选550ml', '精选800ml');
  await apply({ rules: [{ ...RULE, prefix: '热卖' }] });
  assert.deepEqual(await texts(), ['热卖550ml', '热卖800ml']);
});

test('when only the answer to an apply was lost, the words do not become a part of the originals', async t => {
  let connected = true;
  const between: Between = invoke => async (type, payload) => {
    const answer = await invoke(type, payload as never);
    // The check follows the inner call, so the save has already happened when its answer is lost.
    // The flag stays false, so a later read through this wrapper fails as well and can't reveal
    // the new draft.
    if (JSON.stringify(payload).includes('热卖500ml')) connected = false;
    if (!connected) throw new Error('没有连接');
    return answer;
  };
  const { apply, texts, script, read, type } = await withTexts(t, ['500ml', '800ml'], between);
  script({ rules: [{ type: 'builder.save', do: 'exit_after' }] });
  await apply({ rules: [RULE] });
  assert.equal((await read()).preparation.revision, 1);
  script({});

  await assert.rejects(apply({ rules: [{ ...RULE, prefix: '热卖' }] }), /没有连接/);
  connected = true;
  // Contains `550ml`, not `500ml`, so it doesn't trip the wrapper again. Restoring to `550ml` then
  // works only if `热卖` is known as an added word, although its apply was rejected.
  await type('热卖550ml', '热卖800ml');
  await apply({ restore: true });
  assert.deepEqual(await texts(), ['550ml', '800ml']);
});

test('a draft that was stored with other texts than were sent counts as changed', async t => {
  const { apply, read } = await withTexts(t, ['500ml'], invoke => (type, payload) => {
    // Drops the space after `精选` on saves only, so the stored text differs from the one sent.
    const sent = JSON.stringify(payload).replaceAll('精选 ', '精选');
    return invoke(type, (type === 'builder.save' ? JSON.parse(sent) : payload) as never);
  });
  await assert.rejects(apply({ rules: [{ ...RULE, prefix: '精选 ' }] }), /回读不一致/);
  // The apply failed, but the draft did move on, so the product still counts one change.
  assert.equal((await read()).preparation.revision, 1);
});

test('the listing builder gets the draft of a product with what is known about its texts', async t => {
  const { copy, builder_id, read, texts } = await withTexts(t, ['500ml', '800ml']);
  /** As the page acts on what it shows. */
  async function act(action: BuilderSkuCopyAction, payload: Payload) {
    // Fetches both revisions anew before each action, since the previous action may have raised
    // them.
    const { revision, preparation } = await copy('get');
    return copy(action, { revision, preparation_revision: preparation.revision, ...payload });
  }
  const { id, state, form, preparation } = await copy('get');
  assert.deepEqual([id, state, form.skus?.length, preparation.revision], [builder_id, 'editing', 2, 0]);

  // The route is typed for a draft, but this action answers with a preview, hence the cast.
  const { token } = (await act('sku_copy_preview', { rules: [RULE] })) as unknown as SkuCopyPreview;
  assert.equal((await act('sku_copy_apply', { token })).form.skus?.[0]?.value1, '精选500ml');
  const replaced = await act('sku_copy_replace', { scope: 'all', search: '精选', replacement: '热卖' });
  assert.deepEqual([replaced.id, replaced.hit_sku_count], [builder_id, 2]);
  assert.deepEqual(await texts(), ['热卖500ml', '热卖800ml']);
  // `500` occurs only in the original `500ml`, and a replacement may touch just the words around
  // it.
  const original = { scope: 'all', search: '500', replacement: '600' };
  await assert.rejects(act('sku_copy_replace', original), /没有完整保留原规格“500ml”/);
  const { revision } = (await read()).preparation;
  // Without a hit nothing is recorded, so the revision stays as it was.
  const none = await act('sku_copy_replace', { scope: 'all', search: '没有', replacement: '' });
  assert.deepEqual([none.hit_sku_count, none.preparation.revision], [0, revision]);
});

test('limits for the texts are kept in the draft, and end a preview', async t => {
  const { act, invoke, builder_id } = await withTexts(t, ['500ml']);
  const { id, revision, form } = await invoke('builder.get', { id: builder_id });
  const target = { store_id: 'recstore01', category1: '家居日用', category2: '收纳整理' };
  await invoke('builder.save', { id, revision, form: { ...form, ...target } });
  // This token is taken before the limits change, which is what makes it stale below. The preview
  // itself adds no revision: the limits bring it to 1.
  const { token } = await act<SkuCopyPreview>('sku_copy_preview', { rules: [RULE] });
  const limits = { value1: { max: 6, method: 'unicode', evidence: '发布页' } };
  const view = await act('sku_limits', { limits });
  assert.deepEqual([view.form?.sku_text_rules?.limits.value1.max, view.preparation.revision], [6, 1]);
  await assert.rejects(act('sku_copy_apply', { token }), { message: 'SKU文案预览已变化，请重新预览' });
});

test('words for a product are proposed from its confirmed facts, and only for the product as it is', async t => {
  // Does nothing at first, because `type` exists only once `withTexts` has returned.
  let whileAsking = async () => {};
  const { act, type } = await withTexts(t, ['500ml'], invoke => async (type, payload) => {
    if (type === 'builder.sop_sku_copy') await whileAsking();
    return invoke(type, payload as never);
  });
  const request = { dimension: 'value1', candidate_count: 2, position: 'prefix' };
  const { candidates } = await act<SkuCopyCandidates>('sku_copy_candidates', { request });
  assert.equal(candidates.length, 2);
  // Changes the draft after the request has started but before it is passed on, so the proposals
  // would be for texts that are gone.
  whileAsking = () => type('800ml');
  await assert.rejects(act('sku_copy_candidates', { request }));
});
