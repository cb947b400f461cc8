/*
 * Drives plan generation through the service's routes against a scripted sidecar and checks the
 * proposed plan, the draft and the number of model calls. Two openers prepare a product, one
 * started from a template and one from filled orders, and each hands back a generate function that
 * sends the same whole-plan request unless told otherwise. The count of builder.sop_plan requests
 * is what proves that an answer is reused and not paid for twice. Scripted proposals stay in force
 * until they are replaced, so a test that goes on after one has to reset it with an empty plan.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Payload } from '../../../../contract/commands/index.ts';
import { imageFormat } from '../../../../contract/images/formats.ts';
import type { DraftSku } from '../../../../contract/listings/drafts.ts';
import type { PlanScope, ProductPlan } from '../../../../contract/products/plan.ts';
import type { PlanOrder } from '../../../../contract/products/plan-proposal.ts';
import {
  type Between,
  noReference,
  openService,
  sidecarRequests,
} from '../../../../host/sop-api/test-service.ts';
import { openProductEntry } from '../../../../host/sop-workbench/product-entry.ts';
import { writeTemplate } from '../../../../sidecar/product-template/write.ts';
import { BMP_PHOTO, testPhoto } from '../../files/test-photos.ts';
import { openFilledOrders, openWithTable, TITLE } from '../../orders/test-order.ts';
import type { ProductView } from '../../test-opened-product.ts';

/**
 * Without a scope this means the whole plan, and product_plan_mode makes it a request whose texts
 * fill the draft. Version 2 of the image content counts only together with unified_image_system.
 */
const WHOLE = {
  content: '根据已确认商品事实生成本款可上架商品方案',
  product_plan_mode: true,
  unified_image_system: true,
  image_content_version: 2,
};

/** A product that was started from a template with a photo. The seller works on its images. */
async function openStarted(t: TestContext) {
  const { root, invoke, route, service, sent } = await openService(t);
  // The entry shares its root, invoke and job service with the routes, so a product started here
  // can be read and planned through them.
  const entry = openProductEntry({ root, invoke, jobs: service, readReference: noReference });
  // Two SKU rows, which is why the plan is expected to have two combinations later.
  const bytes = await writeTemplate({
    商品: [['材质', '高硼硅玻璃', '']],
    SKU: [
      ['640ML', 'ml', 3, '带盖', 39.9, 800, '', '', '', 'B-1', '', ''],
      ['1040ML', 'ml', 1, '带盖', 49.9, 800, '', '', '', '', '', ''],
    ],
  });
  const file = { name: '保鲜盒.xlsx', data: bytes.toString('base64') };
  // The start refers to the uploaded template only by the token that the preview returns, so the
  // preview has to come first.
  const { token: template_token } = await entry.templatePreview(file);
  const photo = { ...(await testPhoto('正面.png')), role: 'product_primary' as const };
  const start = {
    request_id: 'q1',
    name: '保鲜盒',
    template_token,
    materials: '高硼硅玻璃盒身不串味',
    ...({ image_system_version: 2, image_plan_start: 'system_default' } as const),
  };
  const { id } = (await entry.start({ ...start, attachments: [photo] })) as ProductView;
  async function generate(): Promise<ProductView> {
    // Reads the revisions anew before each request, so that a second generate isn't refused for
    // being based on an old version.
    const { revision, preparation } = await route<ProductView>('GET', `preparation-jobs/${id}`);
    const shown = { revision, preparation_revision: preparation.revision };
    return route('POST', `preparation-jobs/${id}/plan_generate`, { ...shown, ...WHOLE });
  }
  return { generate, sent };
}

/** A product with a photo, whose images nobody has planned yet. */
async function openPlain(t: TestContext, between?: Between) {
  const product = await openFilledOrders(t, between);
  const { act, attachNew, store, script } = product;
  const photo = await testPhoto('正面.png');
  // The photo must be attached first, because its id is known only from the view that comes back
  // and the next step needs it to give the photo its role.
  const { preparation } = await attachNew({ [photo.name]: Buffer.from(photo.data, 'base64') });
  const attachment_id = preparation.attachments?.[0]?.id;
  await act('source_images_reclassify', {
    images: [{ attachment_id, role: 'product_primary', sku_ids: [] }],
  });
  // What is pending in the source must turn up again as the plan's remaining list.
  await store({ plan_source: { kind: 'materials', pending: ['缺少一张图'] } });
  return {
    ...product,
    // The given body is spread last and so wins over WHOLE. For example, { scope: 'title' } keeps
    // the content and the image settings but asks for the title alone.
    generate: (body: Payload = {}) => act('plan_generate', { ...WHOLE, ...body }),
    /** Changes what is proposed. */
    propose: (plan: object) =>
      script({ rules: [{ type: 'builder.sop_plan', do: 'merge', result: { plan }, times: 0 }] }),
  };
}

/**
 * Gives an empty plan when nothing has been proposed, so that a missing field fails in an
 * assertion and not with a TypeError.
 */
function planOf({ preparation }: ProductView): ProductPlan {
  return preparation.operation_plan?.proposed ?? {};
}

test('a started product gets a whole plan and a filled draft, and the same request asks no model again', async t => {
  const { generate, sent } = await openStarted(t);
  const view = await generate();
  const { form, preparation } = view;
  const { image_draft, state, revision } = preparation.operation_plan ?? {};
  const { title, images = [], sku_plan } = planOf(view);
  // The form's title equals the proposed one only because the first whole plan was also written
  // into the draft.
  assert.deepEqual([form?.title, state, preparation.copy_info?.completed], [title, '待审核方案', true]);
  // The image draft has to list the same images in the same order as the plan.
  assert.deepEqual(
    images.map(({ id }) => id),
    image_draft?.images.map(({ id }) => id),
  );
  // The material stands only in the template's product sheet, so finding it here shows that
  // template facts reach the image texts.
  assert.ok(images.some(({ copy }) => copy.includes('高硼硅玻璃')));
  const leads = images.filter(({ role }) => role === 'marketing_hero');
  // Exactly one marketing hero is expected, and it carries the words given as materials at the
  // start unchanged.
  assert.deepEqual(
    leads.map(({ copy }) => copy),
    ['高硼硅玻璃盒身不串味'],
  );
  assert.ok(!images.some(({ needs_refresh }) => needs_refresh));
  assert.equal(sku_plan?.combinations.length, 2);

  // The first request has filled the draft, and yet the digest must still match. An equal revision
  // shows that no second plan was recorded.
  const again = await generate();
  assert.equal(again.preparation.operation_plan?.revision, revision);
  assert.equal(sent('builder.sop_plan'), 1);
});

test('each part of a plan is proposed anew, and the others stay', async t => {
  const { generate, propose, sent } = await openPlain(t);
  // With content and without product_plan_mode, the request also reads the marketplace's spec
  // names, and it never fills the draft.
  const part = (scope: PlanScope, content = '换一个') =>
    generate({ scope, content, product_plan_mode: false });
  // A part can only replace something in a plan that exists, so it is refused before the first
  // whole plan.
  await assert.rejects(part('title'), /还没有经营方案/);
  // The cast gets an unknown scope past the type check, since a request body can hold any text.
  await assert.rejects(part('other' as PlanScope), /修改范围无效/);
  const first = await generate();
  const whole = planOf(first);
  assert.deepEqual(
    [first.form?.title, first.form?.description, first.preparation.operation_plan?.remaining],
    [whole.title, whole.description, ['缺少一张图']],
  );

  // The suggested title changes, while the original title is carried over from the first plan's
  // decision.
  const titled = planOf(await part('title'));
  assert.notEqual(titled.title, whole.title);
  assert.deepEqual(
    [titled.title_decision?.ai_suggested_title, titled.title_decision?.original_title],
    [titled.title, whole.title_decision?.original_title],
  );
  // The key is passed as the message, so a failure names the part that changed although only the
  // title was asked for.
  for (const key of ['description', 'selling_points', 'sku_copy', 'images'] as const)
    assert.deepEqual(titled[key], whole[key], key);

  // The new SKU texts must also reach the SKU images, whose copy joins both values: 塑料白色 and 大号
  // become “塑料白色 / 大号”.
  propose({ sku_copy: [row('s1', '塑料白色'), row('s2', '蓝色')] });
  const texts = planOf(await part('sku_copy'));
  assert.deepEqual(
    texts.images?.filter(({ kind }) => kind === 'sku').map(({ copy }) => copy),
    ['塑料白色 / 大号', '蓝色 / 大号'],
  );
  assert.equal(texts.title, titled.title);

  // Takes back the scripted SKU texts, which would otherwise be merged into the next answers too.
  propose({});
  const named = planOf(await part('spec_names'));
  assert.deepEqual(
    named.sku_plan?.dimensions.map(({ decision }) => decision.ai_suggested_name),
    ['颜色分类', '规格'],
  );
  // An empty list has no name for the two dimensions, so it can't be matched with them. The
  // content differs from the earlier request so that its digest does too.
  propose({ spec_names: [] });
  await assert.rejects(part('spec_names', '再换'), /do not match current dimensions/);

  propose({});
  // Counted here so that the check below covers the images request alone.
  const asked = sent('builder.sop_plan');
  // Templates draw the others from the product's data.
  const described = planOf(await part('images')).images?.filter(({ scene }) => scene.endsWith('（新）'));
  // The suffix marks scenes that the model has described anew, and only the two SKU images have
  // it.
  assert.deepEqual(
    described?.map(({ kind }) => kind),
    ['sku', 'sku'],
  );
  assert.equal(sent('builder.sop_plan'), asked + 1);
});

test('a proposal that cannot be used is refused with the reason, and everything stays as it was', async t => {
  const { generate, propose, read } = await openPlain(t);
  const image = { kind: 'main', copy: '', scene: '', sku_ids: [], reference_ids: [], fact_ids: [] };
  // 126 images with distinct ids, one more than the 125 that a plan may have.
  const images = Array.from({ length: 126 }, (_, index) => ({ ...image, id: `main-${index}` }));
  // Each pair holds the expected refusal and the fields merged into an otherwise usable answer, so
  // each case fails for its own reason. The title, for instance, has 29 characters where exactly
  // 30 are needed.
  const refused: [RegExp, object][] = [
    [/不存在的已确认事实/, { selling_points: [{ text: '结实', fact_ids: ['unknown'] }] }],
    [/正好 30 个字，现在有 29 个/, { title: '盒'.repeat(29) }],
    [/和商品的SKU对不上/, { sku_copy: [row('s1', '白色')] }],
    [/最多支持 125 张图片/, { images }],
    [/完整保留/, { sku_copy: [row('s1', '黑色'), row('s2', '蓝色')] }],
    [/方案需要制作方向/, { direction: '' }],
    [/内容不完整/, { images: [null] }],
    [/内容不完整/, { images: '无' }],
    [/内容不完整/, { schema_version: 2 }],
  ];
  // Runs all cases twice, first without any plan and then with one already proposed, since there
  // is more to damage in the second round.
  for (const settled of [false, true]) {
    propose({});
    if (settled) await generate();
    const before = await read();
    for (const [message, plan] of refused) {
      propose(plan);
      // The content differs from that of the settled plan. With the same content and an unchanged
      // product, the existing plan would be returned and nothing would be refused.
      await assert.rejects(generate({ content: '再来一次' }), message);
    }
    // The one permitted difference is an empty unused_answers: a refused answer isn't kept, or
    // each later attempt would meet the same refusal.
    const preparation = { ...before.preparation, unused_answers: {} };
    assert.deepEqual(await read(), { ...before, preparation });
  }
});

test('a model decides nothing but texts and images', async t => {
  const { generate, propose } = await openPlain(t);
  // Merges fields into the answer that aren't the model's to set. None of them may reach the
  // proposed plan.
  propose({ execution_policy: { publish_mode: 'auto' }, style_profiles: [], source_images: [] });
  const { execution_policy, style_profiles, source_images } = planOf(await generate());
  assert.deepEqual([execution_policy, style_profiles, source_images], [undefined, undefined, undefined]);
});

test('an answer is used only for the product that it was made for, and paid for once', async t => {
  const { generate, save, script, read, route, id, sent } = await openPlain(t);
  // The answer takes 500 ms, so the save after 250 ms falls between the question and the answer.
  script({ model_ms: 500 });
  // Not awaited yet, because the product has to change while the request is still running.
  const answer = assert.rejects(generate(), /资料版本冲突/);
  await pause(250);
  // The brand changes the draft, so the answer belongs to a product that no longer exists in that
  // form and no plan may be kept.
  await save({ brand: '暖屿' });
  await answer;
  assert.equal((await read()).preparation.operation_plan, undefined);

  const { revision, preparation } = await read();
  // The revisions are read once and fixed. Both simultaneous clicks send the same ones, and by the
  // third click they are out of date.
  const body = { revision, preparation_revision: preparation.revision, ...WHOLE };
  const click = () => route<ProductView>('POST', `preparation-jobs/${id}/plan_generate`, body);
  const [one, other] = await Promise.all([click(), click()]);
  assert.deepEqual(planOf(one), planOf(other));
  // Also a page that hasn't read the product since gets the plan.
  assert.equal((await click()).preparation.operation_plan?.revision, 1);
  // One call for the answer that was refused above, and one for all three clicks together.
  assert.equal(sent('builder.sop_plan'), 2);
});

test('an answer that comes after the seller has given up is used by the next request', async t => {
  // The two promises control the order: asked tells that the model has answered inside the hook,
  // and late holds that answer back until the seller has given up.
  const late = Promise.withResolvers<void>();
  const asked = Promise.withResolvers<void>();
  const { generate, read, sent } = await openPlain(t, invoke => async (type, payload) => {
    const answer = await invoke(type, payload as never);
    if (type !== 'builder.sop_plan') return answer;
    asked.resolve();
    await late.promise;
    return answer;
  });
  // Must come before the request, so that the timeout it sets runs on the mocked clock.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const givenUp = assert.rejects(generate(), /模型一直没有答复/);
  // The clock may move only once the model has been reached. Otherwise the time limit might not be
  // running yet.
  await asked.promise;
  t.mock.timers.tick(10 * 60_000);
  await givenUp;
  // The polling below waits with real timers, so the mocked ones have to go before the answer is
  // released.
  t.mock.timers.reset();
  late.resolve();
  // The late answer is stored by work that no request waits for, so the test polls until it shows
  // up.
  while (!(await read()).preparation.unused_answers) await pause(10);
  // Revision 1 shows that the given-up request recorded no plan, and the count of 1 below that the
  // new one used the kept answer.
  assert.equal((await generate()).preparation.operation_plan?.revision, 1);
  assert.equal(sent('builder.sop_plan'), 1);
});

test('a proposal that was cut off ends the same way when it is asked for again, and is paid for once', async t => {
  // Counts the calls to the sidecar. Whatever comes after call number last fails, as if the
  // program had been stopped there.
  let calls = 0;
  let last = Number.POSITIVE_INFINITY;
  const { generate, sent, read, fill, store } = await openPlain(t, invoke => async (type, payload) => {
    calls += 1;
    if (calls > last) throw new Error('已中断');
    const answer = await invoke(type, payload as never);
    // The last call is carried out but its result is lost, which is a different state from a call
    // that was never made. The model's answer is let through, because it has to be kept for the
    // repeat.
    if (calls === last && type !== 'builder.sop_plan') throw new Error('已中断');
    return answer;
  });
  const { form, preparation } = await read();
  // Picks only what must be equal after every cut, and leaves out things like revisions and times
  // that differ between runs.
  const outcome = (view: ProductView) => {
    const { operation_plan: plan, copy_skills = {}, unused_answers = {} } = view.preparation;
    const texts = Object.entries(copy_skills).map(([skill, { adopted }]) => [skill, adopted?.source]);
    const left = [Object.keys(unused_answers), plan?.filled_draft];
    return { form: view.form, title: plan?.proposed?.title_decision, texts, left };
  };
  // Forgets the calls made while the product was set up, so that needed is the number for one
  // complete generation.
  calls = 0;
  const complete = outcome(await generate());
  const needed = calls;
  for (let count = 2; count <= needed; count += 1) {
    // Puts the draft and the preparation back to where they were before the first generation, so
    // that each cut starts from the same product.
    await fill(form ?? {});
    await store({ ...preparation, operation_plan: undefined, copy_skills: undefined, sku_copy: undefined });
    const asked = sent('builder.sop_plan');
    [calls, last] = [0, count];
    // The error is swallowed because only the state left behind matters. The next request has to
    // finish from there.
    await generate().catch(() => {});
    last = Number.POSITIVE_INFINITY;
    assert.deepEqual(outcome(await generate()), complete, `cut off after ${count}`);
    // The interrupted run and its repeat together may cost one model call, wherever the cut was.
    assert.equal(sent('builder.sop_plan'), asked + 1, `cut off after ${count}`);
  }
});

test('what the seller has written stays, and the proposed texts can be chosen instead', async t => {
  const { generate, save, fill, read } = await openPlain(t);
  const { form } = await read();
  const [white, blue] = form?.skus ?? [];
  // Sixteen times two characters makes 32. The plan keeps this value and marks the SKU texts as
  // needing the seller's own hand.
  const long = '白色'.repeat(16);
  // In the listing builder, nobody adopts a text.
  await fill({ skus: [{ ...white, value1: long } as DraftSku, blue as DraftSku], description: '我写的描述' });
  await save({ title: TITLE });
  const view = await generate();
  const { title, description, sku_copy, sku_copy_review, title_decision } = planOf(view);
  // The plan shows the seller's title, description and SKU value in place of the model's.
  assert.deepEqual(
    [title, title_decision?.source, description, sku_copy?.[0]?.value1, sku_copy_review?.status],
    [TITLE, 'manual', '我写的描述', long, 'manual_required'],
  );
  assert.deepEqual([view.form?.title, view.form?.skus?.[0]?.value1], [TITLE, long]);
  const { copy_skills, operation_plan } = view.preparation;
  // Nothing is adopted for the SKU texts, and the review issues tell the seller that they were
  // left unchanged.
  assert.equal(copy_skills?.sku_copy?.adopted, undefined);
  assert.match(operation_plan?.review_issues?.join() ?? '', /SKU文案没有改动/);
  // The model's title isn't lost. It waits as a candidate that the seller can choose.
  assert.equal(copy_skills?.title?.candidate?.value, title_decision?.ai_suggested_title);
  assert.match(copy_skills?.description?.candidate?.value ?? '', /塑料/);
});

test('a typed title that no store takes gives way to a new one, and is paid for only with it', async t => {
  const { generate, save, sent } = await openPlain(t);
  // Five characters, where the stores take exactly 30.
  const typed = '带盖收纳箱';
  // The number of the round is also the number of model calls expected at its end.
  for (const plans of [1, 2]) {
    await save({ title: typed });
    if (plans > 1) {
      // An images request would leave the typed title in the plan, so it is refused. The count
      // stays at 1, which shows that no model was asked.
      await assert.rejects(generate({ scope: 'images' }), /标题要正好 30 个字，现在有 5 个/);
      assert.equal(sent('builder.sop_plan'), 1);
    }
    const { form, preparation } = await generate();
    const { proposed, review_issues = [] } = preparation.operation_plan ?? {};
    // Spreading the title counts whole characters and not UTF-16 units. The new title must have 30
    // and also replace the typed one in the form.
    assert.deepEqual([[...(proposed?.title ?? '')].length, form?.title], [30, proposed?.title]);
    // The replaced title is quoted in the review issues, so the seller can see what gave way.
    assert.match(review_issues.join(), /“带盖收纳箱”/);
    assert.equal(sent('builder.sop_plan'), plans);
  }
});

test('the seller’s selling points are refused before a model is asked when their facts are gone', async t => {
  const { act, generate, save, sent } = await openPlain(t);
  const { facts = [], operation_plan } = (await generate()).preparation;
  // Sends the proposed selling points back as the seller's own, so that the next plans have to
  // keep them.
  const selling_points = operation_plan?.proposed?.selling_points?.map(({ text, fact_ids }) => ({
    text,
    fact_ids,
  }));
  await act('plan_copy_set', { plan_revision: operation_plan?.revision, selling_points });
  // New ids leave the facts' content as it was but break each reference from a selling point to
  // its fact.
  await save({}, { facts: facts.map(fact => ({ ...fact, id: `${fact.id} again` })) });
  for (const scope of ['full', 'images'])
    await assert.rejects(generate({ scope }), /卖点“材质：塑料”没有已确认的商品事实作依据/);
  // The one call is that of the first plan. Both refusals came before the model.
  assert.equal(sent('builder.sop_plan'), 1);
});

test('a new proposal leaves an adopted plan and its listing as they are', async t => {
  const { act, generate, save } = await openPlain(t);
  const { revision: plan_revision } = (await generate()).preparation.operation_plan ?? {};
  // Adopts the plan without starting production or drawing images, so that only the proposal can
  // change anything afterwards.
  const execution_policy = { ai_image_generation: false };
  const options = { product_plan_only: true, defer_production: true, execution_policy };
  const { preparation } = await act('plan_adopt', { plan_revision, ...options });
  // The texts that the program has written are outdated now.
  const fact = { id: 'f2', field: '容量', value: '50升', source: '供应商说明', status: 'confirmed' };
  // The added fact changes what the plan is made from, and gives the new proposal something that
  // the adopted one can't contain.
  const before = await save({}, { facts: [...(preparation.facts ?? []), fact] });
  const after = await generate({ content: '突出容量' });
  const { adopted, adopted_version, state, proposed } = after.preparation.operation_plan ?? {};
  assert.equal(state, '待审核方案');
  assert.ok(proposed?.images?.some(({ copy }) => copy.includes('50升')));
  // The adopted plan, its version and the form are compared with the state just before the
  // request. The draft is filled only as long as no plan has been adopted.
  assert.deepEqual(
    [adopted, adopted_version, after.form],
    [
      before.preparation.operation_plan?.adopted,
      before.preparation.operation_plan?.adopted_version,
      before.form,
    ],
  );
});

test('an image that is outdated stays so when another part of the plan is proposed', async t => {
  const { generate, read, save } = await openPlain(t);
  // Without the unified system the images aren't handed to templates.
  await generate({ unified_image_system: false });
  // Changes the value of each fact but keeps the ids, so the images no longer show what the
  // product is.
  const facts = (await read()).preparation.facts?.map(fact => ({ ...fact, value: '木头' }));
  await save({}, { facts });
  const outdated = (view: ProductView) =>
    planOf(view).images?.flatMap(({ id, needs_refresh }) => (needs_refresh ? [id] : []));
  const before = outdated(await read());
  // Guards the comparison below, which two empty lists would pass as well.
  assert.notDeepEqual(before, []);
  // Images that stay keep the dependency digest they had. Noting a fresh one for them would make
  // outdated images look current.
  assert.deepEqual(outdated(await generate({ scope: 'title', unified_image_system: false })), before);
});

test('other SKUs keep no one from having a text or designed images proposed', async t => {
  const { generate, save, read, sent } = await openPlain(t);
  await generate();
  const [sku] = (await read()).form?.skus ?? [];
  // s3 takes the place of s2, so there are still two SKUs and a mere count wouldn't show the
  // change.
  await save({ skus: [sku, { ...sku, id: 's3', code: 'A1-03', value1: '红色' }] });
  // A title request leaves the SKU parts of the old plan alone, even though they no longer fit the
  // draft.
  const titled = planOf(await generate({ scope: 'title' }));
  assert.deepEqual([titled.sku_copy?.length, titled.sku_plan?.combinations.length], [2, 2]);
  // Images depend on the SKUs, so here the whole plan has to be made anew. The count of 2 covers
  // the whole plan and the title, not this request.
  await assert.rejects(generate({ scope: 'images' }), /SKU有增减，请重新生成整个方案/);
  assert.equal(sent('builder.sop_plan'), 2);
  // Designing a whole plan takes up the new SKUs: 红色 now stands where the old second SKU was.
  const designed = planOf(await generate({ image_system_version: 2 }));
  assert.deepEqual(
    designed.sku_copy?.map(({ value1 }) => value1),
    ['白色', '红色'],
  );
});

test('a title that the seller types while a model writes one stays, and the paid one can be had by asking again', async t => {
  const { act, generate, script, sent } = await openPlain(t);
  const { revision: plan_revision } = (await generate()).preparation.operation_plan ?? {};
  script({ model_ms: 500 });
  // The part being replaced, the title, is no longer the one the request started from, so the
  // answer isn't put over what the seller typed.
  const answer = assert.rejects(generate({ scope: 'title' }), /你的修改都保留着/);
  await pause(250);
  const typed = await act('plan_title_set', { plan_revision, title: TITLE });
  await answer;
  assert.equal(planOf(typed).title, TITLE);
  // Asking again accepts the typed title as the one to replace, and uses the answer that was
  // already paid for.
  const { title } = planOf(await generate({ scope: 'title' }));
  assert.notEqual(title, TITLE);
  // One call for the whole plan and one for the title, although the title was requested twice.
  assert.equal(sent('builder.sop_plan'), 2);
});

test('a model sees the photos that may be used, and learns nothing about this machine', async t => {
  const { act, attachNew, generate, root } = await openPlain(t);
  const other = await testPhoto('别用.png', { shade: 1 });
  const { preparation } = await attachNew({ [other.name]: Buffer.from(other.data, 'base64') });
  const [photo, unused] = preparation.attachments ?? [];
  const images = [{ attachment_id: unused?.id, role: 'unused', sku_ids: [] }];
  await act('source_images_reclassify', { images });
  const { revision: plan_revision } = (await generate()).preparation.operation_plan ?? {};
  const execution_policy = { ai_image_generation: false };
  // Adopting comes before the second request, so that the order checked below is one made while an
  // adopted plan exists.
  await act('plan_adopt', { plan_revision, product_plan_only: true, execution_policy });
  assert.equal(planOf(await generate({ content: '再来一次' })).source_images, undefined);
  // Takes the latest order only. The unused photo must be missing both from the attachments and
  // from the image references.
  const [order] = sidecarRequests(root, 'builder.sop_plan').slice(-1) as unknown as PlanOrder[];
  const { attachments, image_references } = order?.context ?? {};
  assert.deepEqual(
    [attachments?.map(({ id, role }) => [id, role]), image_references?.map(({ id }) => id)],
    [[[photo?.id, 'product_primary']], [photo?.id]],
  );
  // The root is the local folder the service works in, and no path from it may appear anywhere in
  // the order.
  assert.ok(!JSON.stringify(order).includes(root));
});

test('a model gets each photo in a format that it can read, and under its real one', async t => {
  const { attachNew, generate, root } = await openPlain(t);
  const { data } = await testPhoto('侧面.png', { shade: 1 });
  // One photo in a format that has to be converted, and one with PNG content under a name ending
  // in .jpg.
  await attachNew({ '背面.bmp': BMP_PHOTO, '侧面.jpg': Buffer.from(data, 'base64') });
  await generate();
  const [order] = sidecarRequests(root, 'builder.sop_plan') as unknown as PlanOrder[];
  // Compares the type that each data URL declares with the one read from its bytes, so a wrong
  // label fails as much as a wrong format.
  const formats = order?.context.image_references?.map(({ data_url }) => {
    const [mime, content = ''] = data_url.split(';base64,');
    return [mime, imageFormat(Buffer.from(content, 'base64'))?.mime];
  });
  assert.deepEqual(formats, [
    ['data:image/png', 'image/png'],
    ['data:image/jpeg', 'image/jpeg'],
    ['data:image/png', 'image/png'],
  ]);
});

test('too many photos are refused before a model is asked, until the seller leaves some out', async t => {
  const { act, attachNew, generate, read, sent } = await openPlain(t);
  const photo = Buffer.from((await testPhoto('一张.png')).data, 'base64');
  for (let number = 1; number <= 6; number += 1) {
    // Each photo gets 18 MiB of padding, so six come to 108 MiB, above the limit, and five to 90
    // MiB, below it. The padding byte differs so that no two files have the same content.
    const bytes = Buffer.concat([photo, Buffer.alloc(18 * 1024 * 1024, number)]);
    await attachNew({ [`${number}.png`]: bytes });
  }
  await assert.rejects(generate(), /照片合计超过 100 MB.*“不用这张”/);
  assert.equal(sent('builder.sop_plan'), 0);
  const attachment_id = (await read()).preparation.attachments?.at(-1)?.id;
  // Leaving one out is enough, which shows that unused photos don't count towards the total.
  await act('source_images_reclassify', { images: [{ attachment_id, role: 'unused', sku_ids: [] }] });
  await generate();
});

test('designed images need no model', async t => {
  const { generate, save, sent } = await openPlain(t);
  // No model writes a title here, so the draft needs a usable one of its own.
  await save({ title: TITLE });
  const { preparation } = await generate({ image_system_version: 2 });
  const { proposed, execution_ready_plan } = preparation.operation_plan ?? {};
  assert.deepEqual([proposed?.image_system_version, proposed?.image_content_version], [2, 3]);
  // The answer names no model, so the provenance falls back to this fixed name even though nothing
  // was sent.
  assert.equal(execution_ready_plan?.provenance.generated_by, 'builder.sop_plan');
  assert.equal(sent('builder.sop_plan'), 0);
});

/**
 * The second value and the fact are fixed, so a test that changes the first value varies nothing
 * else.
 */
function row(id: string, value1: string) {
  return { id, value1, value2: '大号', fact_ids: ['f1'] };
}

test('a product that another program has filled from a source table gets a plan as well', async t => {
  const { act, apply } = await openWithTable(t);
  // Has content but no product_plan_mode, so it is treated as a request in words and the draft
  // isn't filled by it.
  const request = { content: WHOLE.content, unified_image_system: true };
  // Before the table is applied there is nothing to write a plan from. The same request succeeds
  // afterwards.
  await assert.rejects(act('plan_generate', request), /没有可以用来写方案的资料/);
  const { form } = await apply();
  const { title, sku_copy } = planOf(await act('plan_generate', request));
  assert.ok(title);
  assert.equal(sku_copy?.length, form?.skus?.length);
});
