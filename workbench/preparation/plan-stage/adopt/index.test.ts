/*
 * Takes proposed plans through adoption by the same actions that a client sends, then reads back
 * the draft, the plan and its adopted version. The tests cover what each kind of request stores,
 * what a refusal leaves untouched, and how an adoption goes on after a break. The later ones
 * change photos, images or texts around an adoption and compare version ids and plan hashes, which
 * tell whether the same version was kept or another one made. Each test opens its own proposal, so
 * nothing is shared but the constants.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../../../contract/commands/index.ts';
import type { ImageSlot } from '../../../../contract/images/planned-image.ts';
import type { ExecutionPolicy } from '../../../../contract/products/plan.ts';
import { planHash } from '../../../plan/plan-hashes.ts';
import { ruleHits } from '../../../plan/sop-product-plan/index.ts';
import { testPhoto } from '../../files/test-photos.ts';
import { addChannel, openProposal, WHOLE_POLICY } from '../test-plan.ts';

/**
 * Without AI images no channel is looked up, so tests with this policy don't have to set one up.
 */
const BY_HAND: ExecutionPolicy = { ai_image_generation: false };
/**
 * The usual request, which needs no store. Tests spread it and override single fields, so what
 * they add has to come after it.
 */
const PLAN_ONLY = { product_plan_only: true, defer_production: true, execution_policy: BY_HAND };

/**
 * The ids s1 and s2 are those of the draft's SKUs. Their texts differ from the draft's, so a test
 * can see whether the adoption has filled them in.
 */
const LONGER_TEXTS = ['白色', '蓝色'].map((colour, index) => {
  return { id: `s${index + 1}`, value1: `${colour} 塑料`, value2: '大号', fact_ids: [] };
});

test('each kind of adoption fills the draft, and the same request again changes nothing', async t => {
  // Each row has a name for failures, the request and the marks expected on the version. Undefined
  // means that the plan is adopted without getting a version at all.
  const kinds: [string, Payload, object | undefined][] = [
    ['without stores', PLAN_ONLY, { freeze_mode: 'product_plan_only', product_plan_only: true, store: '' }],
    [
      'for a listing by hand',
      { product_plan_only: true, defer_production: true, listing_draft: true },
      { freeze_mode: 'product_plan_only', product_plan_only: true, listing_draft: true, store: '' },
    ],
    ['whole', { execution_policy: WHOLE_POLICY, defer_production: true }, { store: 'recstore01' }],
    ['without a policy', { defer_production: true }, undefined],
  ];
  for (const [name, body, expected] of kinds) {
    const { act, adopt, read } = await openProposal(t);
    // Adoptions for a store are refused until the category rules have been read.
    await act('category_rules');
    const { form, preparation } = await adopt(body);
    const { state, adopted, proposed, adopted_version: version } = preparation.operation_plan ?? {};
    const { freeze_mode, product_plan_only, listing_draft, builder_snapshot } = version ?? {};
    const marks = { freeze_mode, product_plan_only, listing_draft, store: builder_snapshot?.store_id };
    // The round trip through JSON drops keys that are undefined, which a strict comparison would
    // count. For the whole plan just { store: 'recstore01' } is left.
    assert.deepEqual(version && JSON.parse(JSON.stringify(marks)), expected, name);
    assert.deepEqual([state, form?.title, proposed?.images], ['已采用方案', adopted?.title, undefined], name);
    // The whole record is compared, revisions included, so a repeated request may not even save
    // the same content again.
    const before = await read();
    await adopt(body);
    assert.deepEqual(await read(), before, name);
  }
});

test('a refused adoption leaves plan and draft as they were', async t => {
  const { adopt, read, save, store } = await openProposal(t);
  const channel = { ai_image_generation: true, image_profile_id: 'channel-1', image_types: ['sku'] };
  // In the patterns, [^_]* stands for the reasons before the expected one. It stops at an
  // underscore, so a code such as execution_policy_missing among them would fail the test.
  const cases: [RegExp, Payload][] = [
    [/经营方案已变化，请重新读取/, { ...PLAN_ONLY, plan_revision: 0 }],
    [/图片与执行策略无效/, { ...PLAN_ONLY, execution_policy: 'x' }],
    [/还没有选择商品图片从哪里来/, { ...PLAN_ONLY, execution_policy: null }],
    [/本次图片渠道不存在或缺少已保存密钥/, { ...PLAN_ONLY, execution_policy: channel }],
    [/采用前 Readiness 未通过：[^_]*还没有读取平台的类目规则/, {}],
    [/方案还不能采用：[^_]*发布方式未明确/, { execution_policy: BY_HAND }],
  ];
  // Reads the state anew for each call, so the changes made to the draft between the later calls
  // don't count as effects of a refusal.
  async function refused(message: RegExp, body: Payload): Promise<void> {
    const before = await read();
    await assert.rejects(adopt(body), message);
    const { form, preparation } = await read();
    // What the check of the whole plan found stays with it.
    const { execution_ready_plan } = preparation.operation_plan ?? {};
    const plan = {
      ...before.preparation.operation_plan,
      ...(execution_ready_plan && { execution_ready_plan }),
    };
    assert.deepEqual([form, preparation.operation_plan], [before.form, plan]);
  }
  for (const [message, body] of cases) await refused(message, body);
  await save({ category3: '' });
  // An incomplete category only hinders a request with listing_draft. It stays empty below, where
  // the requests lack that mark and are refused for other reasons.
  await refused(/还不能开始上架：请选择完整的三级类目/, { ...PLAN_ONLY, listing_draft: true });
  const { form } = await read();
  // The new names no longer match what the image sku-1 was planned for, which makes that image
  // outdated.
  await save({ skus: form?.skus?.map(sku => ({ ...sku, value1: `新${sku.value1}` })) });
  const withImages = { ...PLAN_ONLY, execution_policy: channel };
  // This channel still doesn't exist, and the same request was refused for that above. Now the
  // outdated image is named instead, so images are checked before the channel.
  await refused(/图片计划已过期，请先重新生成受影响图片方案：sku-1/, withImages);
  // The plan was proposed without a reference product. Choosing to mirror one since then asks for
  // a new plan, even if no image is to be made.
  await store({ product_reference: {} as never, reference_strategy: 'mirror' });
  await refused(/对标模式已变化，请按当前选择重新生成/, PLAN_ONLY);
});

test('the seller confirms each word that the law forbids', async t => {
  const { act, adopt, read } = await openProposal(t, { description: '国家级收纳箱，最佳选择' });
  await act('category_rules');
  // Without a store the words count as unfinished texts. The message gives the bare reasons, since
  // these say which text each word is in.
  await assert.rejects(adopt(PLAN_ONLY), { message: /商品描述命中国家级；商品描述命中最佳/ });
  const request = { defer_production: true };
  await assert.rejects(adopt(request), /还有 2 处违禁词没有确认：商品描述「国家级」；商品描述「最佳」/);
  const { proposed } = (await read()).preparation.operation_plan ?? {};
  // Confirmations are matched by id, so the ids are worked out from the proposed plan in the same
  // way as the hits. One that is left out would still be counted as open.
  const confirmed_rule_hits = ruleHits(proposed, null).map(({ id }) => id);
  const { preparation } = await adopt({ ...request, confirmed_rule_hits });
  const { adopted_at, adopted_rule_hits = [] } = preparation.operation_plan ?? {};
  // A confirmed word gets the time of the adoption itself, not one of its own.
  assert.deepEqual(
    adopted_rule_hits.map(({ word, confirmed_at }) => [word, confirmed_at]),
    [
      ['国家级', adopted_at],
      ['最佳', adopted_at],
    ],
  );
});

test('an adoption goes on where the program ended after the draft was filled', async t => {
  // Once armed, the next save of the draft sets isLost, and from then on the draft can't be read
  // either. So the failed run can't repair anything afterwards.
  const fault = { isArmed: false, isLost: false };
  const { act, adopt, read, save } = await openProposal(t, { sku_copy: LONGER_TEXTS }, invoke => {
    return async (type, payload) => {
      if (fault.isLost && type === 'builder.get') throw new Error('程序已结束');
      // The save is carried out before the error is thrown: the draft is written, but the adoption
      // never learns of it.
      const answer = await invoke(type, payload as never);
      if (fault.isArmed && type === 'builder.save') {
        fault.isLost = true;
        throw new Error('程序已结束');
      }
      return answer;
    };
  });
  await act('plan_spec_names_set', { plan_revision: 1, names: ['款式', '尺寸'], source: 'manual' });
  const { skus = [] } = (await read()).form ?? {};
  // Empty codes give the adoption something to fill in besides names and texts.
  await save({ skus: skus.map(sku => ({ ...sku, code: '' })) });
  const before = await read();
  fault.isArmed = true;
  await assert.rejects(adopt(PLAN_ONLY), /程序已结束/);
  // Both flags have to be cleared, or reading the record below would fail as well.
  Object.assign(fault, { isArmed: false, isLost: false });
  const ended = await read();
  // This is the state in between: the draft already has the plan's name for the first
  // specification, while the plan still waits to be adopted.
  assert.deepEqual([ended.form?.spec1, ended.preparation.operation_plan?.state], ['款式', '待审核方案']);
  assert.equal(before.form?.spec1, '颜色分类');

  const { form, preparation } = await adopt(PLAN_ONLY);
  const { adopted, filled_draft } = preparation.operation_plan ?? {};
  assert.deepEqual(
    form?.skus?.map(({ value1 }) => value1),
    LONGER_TEXTS.map(({ value1 }) => value1),
  );
  // The second run finds the draft as it should be and leaves it alone. It also removes
  // filled_draft, which has no use once the plan is adopted.
  assert.deepEqual([form, filled_draft], [ended.form, undefined]);
  // The formal check has nothing to add to them, and the store doesn't have to be checked again.
  assert.ok(form?.skus?.every(({ code }) => code));
  assert.equal(preparation.options?.verified, true);
  assert.ok(adopted?.images?.every(({ needs_refresh }) => !needs_refresh));
});

test('images are adopted before the texts, and their order holds when these follow', async t => {
  const { root, act, adopt, adoptImages, attachNew, claim, finishImages, read } = await openProposal(t);
  addChannel(root);
  const before = await read();
  const execution_policy = {
    ai_image_generation: true,
    image_profile_id: 'channel-1',
    image_types: ['main'],
  };
  // Images can be adopted alone only when their draft is promoted and the plan holds the same
  // ones, so they are finished first.
  await finishImages();
  const ordered = await adoptImages({ ...PLAN_ONLY, execution_policy });
  const images = ordered.preparation.operation_plan;
  assert.deepEqual(ordered.form, before.form);
  assert.equal(ordered.preparation.direction, before.preparation.direction);
  assert.equal(images?.adopted_version?.freeze_mode, 'image_only');
  // The order is claimed, as if a worker had begun with it. Adopting the texts later may not
  // replace or cancel it.
  const order = await claim('images');

  // Neither is shown on the images that are being made.
  const photo = await testPhoto('新.png', { shade: 9 });
  await attachNew({ [photo.name]: Buffer.from(photo.data, 'base64') });
  const points = ordered.preparation.copy_skills?.selling_points?.adopted?.value ?? [];
  const selling_points = [...points, { text: '结实耐用', fact_ids: ['f1'] }];
  await act('plan_copy_bulk', { operation: 'save', values: { selling_points } });
  const { form, preparation } = await adopt({ product_plan_only: true });
  const { adopted, adopted_version: version } = preparation.operation_plan ?? {};
  // The version now covers the texts too, so its kind and hash are new. The channel is the earlier
  // one, though this request names none, because ordered images stay with theirs.
  assert.deepEqual(
    [version?.freeze_mode, version?.image_profile, version?.plan_hash],
    ['product_plan_only', images.adopted_version.image_profile, planHash(adopted ?? {})],
  );
  assert.equal(form?.title, before.preparation.copy_skills?.title?.adopted?.value);
  assert.equal(preparation.requests?.[order.id]?.state, 'claimed');
});

test('an adopted plan takes over what the seller says about the photos, as the same version', async t => {
  const { act, adopt } = await openProposal(t, { direction: '长'.repeat(7000) });
  const { preparation } = await adopt(PLAN_ONLY);
  const { attachments = [], direction_fields } = preparation;
  // Otherwise nothing could be saved any more.
  await act('save', { data: { direction_fields } });
  // Gives all photos the same role and no SKUs, so a single call decides whether there is a main
  // photo.
  const show = (role: string) =>
    act('source_images_reclassify', {
      images: attachments.map(({ id }) => ({ attachment_id: id, role, sku_ids: [] })),
    });
  await show('style_reference');
  // With this mark, reviewedAgain doesn't turn the plan into a new one, so the version keeps its
  // id.
  const request = { ...PLAN_ONLY, refreeze_source_images: true };
  await assert.rejects(adopt(request), /还没有主照片/);
  await show('product_primary');
  const { operation_plan: plan } = (await adopt(request)).preparation;
  // The id stays while the content changes, so the hash has to be worked out again from the photos
  // that were taken over.
  assert.deepEqual(
    [plan?.revision, plan?.adopted_version?.id, plan?.adopted_version?.plan_hash],
    [2, preparation.operation_plan?.adopted_version?.id, planHash(plan?.adopted ?? {})],
  );
  assert.deepEqual(
    plan?.adopted?.source_images?.map(({ sku_ids }) => sku_ids),
    [undefined, undefined, undefined],
  );

  // Confirming takes over the new roles just like an adoption, and removes the mark that they had
  // changed.
  await show('product_front');
  const { operation_plan: confirmed } = (await act('confirm')).preparation;
  const { adopted, adopted_version, image_anchor_reclassification } = confirmed ?? {};
  const roles = new Set(adopted?.source_images?.map(({ role }) => role));
  assert.deepEqual([[...roles], image_anchor_reclassification], [['product_front'], undefined]);
  assert.equal(adopted_version?.plan_hash, planHash(adopted ?? {}));
});

test('the images on which the seller works follow the product into the adopted plan', async t => {
  const { root, act, adopt, read, save } = await openProposal(t, { sku_copy: LONGER_TEXTS });
  addChannel(root);
  await act('image_workbench', { operation: 'create', image_system_version: 2 });
  const { preparation } = await read();
  const channel = { ai_image_generation: true, image_profile_id: 'channel-1', image_types: ['sku'] };
  const request = { ...PLAN_ONLY, execution_policy: channel };

  // By position, the first photo shows no particular SKU, the second s1 and the third s2.
  const show = (role: string) => {
    const images = preparation.attachments?.map(({ id }, index) => {
      return { attachment_id: id, role, sku_ids: [[], ['s1'], ['s2']][index] };
    });
    return act('source_images_reclassify', { images });
  };
  await show('style_reference');
  // The $ makes the missing main photo the last thing in the message, so no further reason follows
  // it.
  await assert.rejects(adopt(request), /有图片不能自动更新：请先选择一张真实产品规划主图$/);
  const { operation_plan: shown } = (await show('product_primary')).preparation;
  assert.deepEqual(shown?.proposed?.images, shown?.image_draft?.images, 'what is adopted is what one sees');

  // Changed facts make the planned images outdated. The adoption has to refresh them, not refuse
  // them.
  const facts = preparation.facts?.map(fact => ({ ...fact, value: `加厚${fact.value}` }));
  await save({}, { facts });
  const { adopted, image_draft } = (await adopt(request)).preparation.operation_plan ?? {};
  const skuTexts = (images: ImageSlot[] = []) => images.filter(isSku).map(({ copy }) => copy);
  // The text of an image joins both values of its SKU: "白色 塑料" and "大号" become "白色 塑料 / 大号".
  assert.deepEqual(skuTexts(adopted?.images), ['白色 塑料 / 大号', '蓝色 塑料 / 大号']);
  assert.deepEqual(skuTexts(image_draft?.images), skuTexts(adopted?.images));
  assert.deepEqual([image_draft?.stale_slot_ids, adopted?.images?.filter(isOutdated)], [[], []]);
});

test('what the seller decides after an adoption is adopted as another version, or not at all', async t => {
  const { act, adopt, read } = await openProposal(t);
  const listing = await act('listing_prepare', { plan_revision: 1 });
  const version = ({ preparation }: Awaited<ReturnType<typeof read>>) =>
    preparation.operation_plan?.adopted_version?.id;
  await act('image_workbench', { operation: 'create', image_system_version: 2 });
  const before = await read();
  // Starting to plan images doesn't touch the adopted version. They count only when the seller
  // adopts again.
  assert.equal(version(before), version(listing));
  const channel = { ai_image_generation: true, image_profile_id: 'gone', image_types: ['sku'] };
  await assert.rejects(adopt({ ...PLAN_ONLY, execution_policy: channel }), /图片/);
  // New images set an adopted plan back to 待审核方案. When the channel is then refused, nothing of
  // that may be stored.
  assert.deepEqual(await read(), before);

  const own = await adopt(PLAN_ONLY);
  const { adopted, image_draft } = own.preparation.operation_plan ?? {};
  const ids = (images: ImageSlot[] = []) => images.map(({ id }) => id);
  assert.deepEqual(ids(adopted?.images), ids(image_draft?.images));
  assert.equal(adopted?.execution_policy?.ai_image_generation, false);
  assert.notEqual(version(own), version(listing));
  // By now the adopted images are those of the workbench and the policy is the same, so there is
  // nothing new to make a version of.
  assert.equal(version(await adopt(PLAN_ONLY)), version(own));

  const [first, ...others] = image_draft?.images ?? [];
  // One changed text is enough for another version, since the images are compared by content and
  // not just by id.
  const patch = { images: [{ ...first, copy: '永不褪色' }, ...others] };
  await act('image_workbench', { operation: 'save', patch });
  const edited = await adopt(PLAN_ONLY);
  assert.notEqual(version(edited), version(own));

  // No image shows it, so what was adopted and ordered holds. But the plan waits until the seller has looked at it.
  const { id: attachment_id } = edited.preparation.attachments?.at(-1) ?? {};
  const photo = { attachment_id, role: 'product_primary', sku_ids: ['s2'] };
  await act('source_images_reclassify', { images: [photo] });
  await assert.rejects(act('plan_continue'), /商品照片的用途在采用后有改动/);
  // Adopting again is how the seller agrees to the photos. As the workbench has images and none of
  // them changed, the mark goes away and the version stays.
  const known = (await adopt(PLAN_ONLY)).preparation.operation_plan;
  assert.equal(known?.adopted_version?.id, version(edited));
  assert.equal(known?.image_anchor_reclassification, undefined);
  // Nobody could accept an image with this text.
  const { requests = {} } = (await act('image_prepare')).preparation;
  const [order] = Object.values(requests);
  // The other images are still ordered, so one unusable text doesn't hold up the rest.
  assert.ok(order?.input.image_plan?.length && !ids(order.input.image_plan).includes(first?.id ?? ''));
});

test('images are made from the photos that their SKUs have when the plan is adopted', async t => {
  const { act, adopt, save, read } = await openProposal(t);
  const { form, preparation } = await read();
  const images = preparation.attachments?.map(({ id }, index) => {
    return { attachment_id: id, role: index === 0 ? 'product_primary' : 'product_side', sku_ids: [] };
  });
  await act('source_images_reclassify', { images });
  await act('image_workbench', { operation: 'create', image_system_version: 2 });
  // A product's only SKU is shown by its main photo.
  await save({ skus: form?.skus?.slice(0, 1) });
  const { adopted } = (await adopt(PLAN_ONLY)).preparation.operation_plan ?? {};
  const main = adopted?.source_images?.find(({ planning_primary }) => planning_primary);
  assert.deepEqual(main?.sku_ids, ['s1']);
});

const isSku = ({ kind }: ImageSlot) => kind === 'sku';
const isOutdated = ({ needs_refresh }: ImageSlot) => needs_refresh;
