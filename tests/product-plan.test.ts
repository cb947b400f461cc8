/*
 * Takes products from a template and photos to published listings, mostly through commands sent
 * from the page and partly through its buttons. propose() starts a product and completeBasics(),
 * addOwnImages() and chooseStore() fill in what it lacks. The later tests follow the plan through
 * the editor and through kills of host and sidecar. Commands carry the revisions just read from
 * the product, and the sidecar's request log shows how often a step was really sent. The tests
 * share one program, and open() replaces it and its page after a kill.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { PageCommand, Payload } from '../contract/commands/index.ts';
import { localDay } from '../contract/days.ts';
import type { DraftForm } from '../contract/listings/drafts.ts';
import type { JobView } from '../contract/products/listing-jobs.ts';
import { sidecarRequests } from '../host/sop-api/test-service.ts';
import { png } from '../sidecar/drafts/test-draft.ts';
import { writeTemplate } from '../sidecar/product-template/write.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { BY_ITSELF } from '../workbench/preparation/plan-stage/test-hand-over.ts';
import { clicksOn } from './setup/clicks.ts';
import { deliverImages } from './setup/local-client.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { openSeparately } from './setup/second-process.ts';
import { invokeFrom } from './setup/sellers-program.ts';

const WISH = '突出密封耐热';
const TITLE = '高硼硅玻璃保鲜盒家用密封带盖冰箱收纳盒食品级微波炉饭盒便当盒';

let program: OpenProgram;
let page: Page;
/**
 * Asks for the page at each use, since open() assigns a new one after the host was killed.
 */
const { button, answer, fill, tick, says } = clicksOn(() => page);

before(open);
after(() => program.end());

async function open(): Promise<void> {
  process.env.SOP_API_ENABLE = '1';
  // The first call has no program yet and passes undefined. Later calls pass the old root, so the
  // products made before the restart are still there.
  program = await openProgram(program?.root);
  program.script({ step_ms: 20 });
  page = await program.homePage();
}

const read = (id: string) => invokeFrom(page)('sop.get', { id });

/** Acts on the product as the page shows it now. */
async function act(id: string, action: string, body: Payload = {}): Promise<JobView> {
  // Reads both revisions right before the command, because an earlier step may have moved them on.
  // The body is spread last, so a caller can add fields or replace these.
  const { revision, preparation } = await read(id);
  const shown = { id, revision, preparation_revision: preparation?.revision };
  return invokeFrom(page)(
    `sop.preparation_${action}` as PageCommand,
    { ...shown, ...body } as never,
  ) as never;
}

/** The same for an action on the plan. */
async function actOnPlan(id: string, action: string, body: Payload = {}): Promise<JobView> {
  // The plan has a revision of its own beside those of the product and its preparation. act() then
  // reads the product again for the other two.
  const { preparation } = await read(id);
  return act(id, action, { plan_revision: preparation?.operation_plan?.revision, ...body });
}

/** The seller chooses the category, and adds the prices that the template doesn't have. */
async function completeBasics(id: string, change: DraftForm = {}): Promise<void> {
  const { form } = await read(id);
  const skus = form?.skus?.map(sku => ({ ...sku, price: 29.9 }));
  const category = { category1: '家居日用', category2: '收纳整理', category3: '收纳箱' };
  // The change comes last and wins over the category and the prices. The second test uses this to
  // put back the SKUs without prices.
  await act(id, 'save', { form: { ...form, ...category, skus, ...change } });
}

/** Starts a product from a template without prices and from photos, and has its plan proposed. */
async function propose(request_id: string): Promise<string> {
  const template = await writeTemplate({
    商品: [['材质', '高硼硅玻璃', '']],
    SKU: [
      ['640ML', 'ml', 1, '带盖', '', 800, '', '', '', 'B-1', '大号.png', ''],
      ['320ML', 'ml', 1, '带盖', '', 800, '', '', '', 'B-2', '小号.png', ''],
    ],
  });
  const invoke = invokeFrom(page);
  const { token: template_token } = await invoke('sop.product_template_preview', {
    name: '保鲜盒.xlsx',
    data: template.toString('base64'),
  });
  // The index serves as the shade and also picks the role: photo 0 is the primary one, photos 1
  // and 2 are front views. The names of the last two are those in the SKU rows of the template.
  const photos = ['正面.png', '大号.png', '小号.png'].map(async (name, shade) => {
    const role = shade === 0 ? 'product_primary' : 'product_front';
    return { ...(await testPhoto(name, { shade })), role, ref_key: name } as const;
  });
  const mode = { product_plan_mode: true, unified_image_system: true, image_content_version: 2 } as const;
  const { id } = await invoke('sop.plan_start', {
    ...mode,
    request_id,
    name: `玻璃保鲜盒 ${request_id}`,
    template_token,
    content: WISH,
    materials: '密封耐热',
    image_system_version: 2,
    image_plan_start: 'system_default',
    reference_strategy: 'optimized',
    attachments: await Promise.all(photos),
  });
  // The plan is requested in a second step, since act() needs the id that the start has returned.
  await act(id, 'plan_generate', { ...mode, content: WISH, scope: 'full' });
  return id;
}

/** Puts images of the seller's own into the draft. */
async function addOwnImages(id: string): Promise<void> {
  const { builder_id = '', form } = await read(id);
  const folder = join(program.root, 'own', id);
  mkdirSync(folder, { recursive: true });
  const skus = form?.skus?.map(sku => ['sku', sku.id] as const) ?? [];
  // With two SKUs this makes four rounds: main, detail and one for each SKU. Only the SKU rounds
  // have a sku_id, which then also names the file.
  for (const [category, sku_id] of [['main'], ['detail'], ...skus] as const) {
    const path = join(folder, `${sku_id ?? category}.png`);
    writeFileSync(path, png(path));
    // The revision is read anew in each round, because the image added before may have changed the
    // draft. For the same reason the images go in one after the other.
    const { revision } = await program.router.invoke('builder.get', { id: builder_id });
    await program.router.invoke('builder.add_images', {
      id: builder_id,
      revision,
      paths: [path],
      category,
      sku_id,
    });
  }
}

/** Opens the listing builder with the product's draft. */
async function openListing(id: string): Promise<void> {
  const { builder_id = '' } = await read(id);
  // Going by the home page makes the builder open anew once the selection is stored, even if it
  // was already showing another draft.
  await page.locator('.nav-menu button[data-page=home]').click();
  await page.evaluate(id => localStorage.setItem('builder.selected', id), builder_id);
  await page.locator('.nav-menu button[data-page=builder]').click();
  await page.waitForSelector('#builder-title');
}

/** Presses a button with the keyboard. While the page still reads something, it moves, and a click would miss. */
async function take(step: string): Promise<void> {
  // Waits until the button exists, then focuses it and sends Enter, so its position on the page
  // doesn't matter.
  await (await button(step).waitHandle()).press('Enter');
}

/** Completes the listing on its page with what only its store decides. */
async function chooseStore(): Promise<void> {
  await tick('ST01');
  await fill('[aria-label="建议属性值-材质"]', '玻璃');
  await page.keyboard.press('Enter');
}

async function createRecord(id: string): Promise<unknown> {
  const { builder_id = '' } = await read(id);
  // Sends the command without the page's buttons, so the tests see the host itself refuse a
  // listing that isn't ready.
  return invokeFrom(page)('builder.commit', { id: builder_id });
}

async function publish(id: string, ...steps: string[]): Promise<void> {
  await openListing(id);
  // The steps given by the caller go between the first and the last button. The first test needs
  // one more there, the second none.
  for (const step of ['继续上架', ...steps, '确认发布']) await take(step);
  await says('全部店铺已发布');
  const { builder_id } = await read(id);
  // Success on the page could hide a repeated request, so the log must show exactly one commit and
  // one authorization for this draft.
  for (const step of ['builder.commit', 'builder.authorize'])
    assert.equal(timesSent(step, builder_id), 1, step);
}

function timesSent(type: string, builder_id = ''): number {
  // Counts by draft, because all products of these tests write to the same log.
  return sidecarRequests(program.root, type).filter(({ id }) => id === builder_id).length;
}

test('a proposed plan is mended and fills a listing, which is published once when its images have come', async () => {
  const id = await propose('q1');
  const { preparation } = await read(id);
  const { selling_points = [], sku_copy = [] } = preparation?.operation_plan?.proposed ?? {};
  await actOnPlan(id, 'plan_title_set', { title: TITLE, source: 'manual' });
  // Only the first SKU gets a new text. The others are sent back as proposed, which is why the
  // listing below shows 大号640ML beside an unchanged 320ML.
  const [first, ...others] = sku_copy;
  await actOnPlan(id, 'plan_copy_bulk', {
    operation: 'save',
    values: {
      selling_points: selling_points.slice(0, 1),
      sku_copy: [{ ...first, value1: '大号640ML' }, ...others],
    },
  });
  // The refusal comes first and the same action succeeds after completeBasics(), so the missing
  // category was what stopped it.
  await assert.rejects(actOnPlan(id, 'listing_prepare'), /请选择完整的三级类目/);
  await completeBasics(id);
  const { operation_plan: plan } = (await actOnPlan(id, 'listing_prepare')).preparation ?? {};
  // Only the first selling point was saved above, so the adopted plan must hold that one and none
  // of the others proposed.
  assert.deepEqual(
    plan?.adopted?.selling_points?.map(({ text }) => text),
    [selling_points[0]?.text],
  );

  await addOwnImages(id);
  await openListing(id);
  // The fields come in the order of the page: the title, then five inputs for each SKU. Two SKUs
  // make 1 + 2 × 5 = 11 values. Checkboxes are left out because they hold no text.
  const fields = await page.$$eval('#builder-title, [data-sku-id] input:not([type=checkbox])', inputs =>
    inputs.map(input => (input as HTMLInputElement).value),
  );
  const sku = (code: string, text: string) => [text, '1装 带盖', '29.90', '800', code];
  assert.deepEqual(fields, [TITLE, ...sku('B-1', '大号640ML'), ...sku('B-2', '320ML')]);
  await chooseStore();
  // The draft already has the seller's own images and its store, and is still refused while the
  // ordered images haven't been accepted.
  await assert.rejects(createRecord(id), /图片尚未完成逐张验收/);
  // What the store demands may be looked up after its images were ordered.
  await act(id, 'plan_continue');
  await act(id, 'verify_store');
  await deliverImages(program.root, await read(id));
  await publish(id, '准备内容');
});

test('a plan that is adopted without images to make is published with those of the seller', async () => {
  const id = await propose('q2');
  const { form } = await read(id);
  // Passes the SKUs as they were read, so the category is set but the prices stay empty. The
  // refusal below depends on that.
  await completeBasics(id, { skus: form?.skus });
  const by_hand = { product_plan_only: true, defer_production: true, confirmed_rule_hits: [] };
  await actOnPlan(id, 'plan_adopt', { ...by_hand, execution_policy: { ai_image_generation: false } });
  await assert.rejects(act(id, 'plan_continue'), /还有SKU没有售价，请先填写/);
  await addOwnImages(id);
  await openListing(id);
  await chooseStore();
  // The missing prices are filled in on the listing's page, and the plan must then accept them
  // from there.
  await take('批量修改');
  await fill('[aria-label=批量价格]', '29.9');
  await take('应用到全部');
  await page.locator('.nav-menu button[data-page=home]').click();
  // The prices are there now, so the refusal names the next gap, the store's requirements.
  // verify_store closes it.
  await assert.rejects(createRecord(id), /请先在商品方案里补齐，再上架：请核对店铺要求/);
  await act(id, 'verify_store');
  await act(id, 'plan_continue');
  await publish(id);
});

/** A product whose whole plan can be adopted. It lacks nothing for its publication. */
async function completeProduct(request_id: string): Promise<string> {
  const id = await propose(request_id);
  // Today is the publish date, and the last test looks for the finished tasks under the same day.
  const store = { store_id: 'recstore01', store_ids: ['recstore01'], publish_date: localDay(new Date()) };
  const names = { spec1: '规格', spec2: '数量', attributes: [{ name: '材质', value: '玻璃' }] };
  await completeBasics(id, { ...store, ...names });
  await addOwnImages(id);
  await act(id, 'category_rules');
  await act(id, 'verify_store');
  // Reads the SKUs after they were saved, so that each row carries the id and the first value
  // which the plan has to match.
  const rows = (await read(id)).form?.skus?.map(({ id, value1 }) => ({ sku_id: id, sale_content: value1 }));
  await actOnPlan(id, 'plan_sku_refresh', { rows });
  return id;
}

/** How far an adopted plan has got on its own. */
async function progress(id: string) {
  const { operation_plan: plan } = (await read(id)).preparation ?? {};
  // Gives the state of the draft's handoff first and that of the publish tasks second. A handoff
  // that hasn't begun is undefined.
  return [plan?.builder_handoff?.status, plan?.task_handoff?.status];
}

test('in the plan editor, each step names the next one, until the publish tasks are there', async () => {
  const id = await propose('e1');
  // Store and spec names are left out on purpose here, since the editor is where they get chosen.
  await completeBasics(id, { attributes: [{ name: '材质', value: '玻璃' }] });
  await addOwnImages(id);
  await page.locator('.nav-menu button[data-page=home]').click();
  await page.evaluate(id => localStorage.setItem('sop.selected', id), id);
  await page.locator('.nav-menu button[data-page=new-product]').click();
  await page.locator('::-p-xpath(//button[normalize-space(.)="核对与采用"])').click();
  await take('方案设置');

  const editor = '.plan-editor-drawer';
  const step = async (label: string) => {
    // Matches only an enabled button that is marked as the primary one. A step that is present but
    // not offered as the next one lets the wait run out and fails the test.
    const main = `${editor} [data-page-primary=true][data-action-label="${label}"]:not([disabled])`;
    await (await page.locator(main).waitHandle()).press('Enter');
  };
  const choose = async (field: string, option: string) => {
    await (await page.locator(`${editor} ${field}:not([disabled])`).waitHandle()).press('Enter');
    const list = '.ant-select-dropdown:not(.ant-select-dropdown-hidden)';
    await page.locator(`${list} .ant-select-item[title="${option}"]`).click();
    // A list may stay open after a choice. It is closed and waited for, because the next call
    // finds its list by the same selector and could click in the old one.
    await page.keyboard.press('Escape');
    await page.waitForSelector(list, { hidden: true });
  };
  const press = (label: string) =>
    page.locator(`${editor} [data-action-label="${label}"]:not([disabled])`).click();
  await page.locator('::-p-text(采用后自动建好任务)').click();
  await choose('#plan-editor-store', 'ST01 · 暖屿家居旗舰店');
  await press('更新规格');
  await choose('.spec-list > :first-child input', '规格');
  await choose('.spec-list > :last-child input', '数量');
  await press('更新SKU规格方案');
  await says('方案与现在的SKU一致');
  // Both labels go through step(), so adoption has to make 去上架 the primary button.
  for (const label of ['采用方案', '去上架']) await step(label);
  await says('待上架商品');
  assert.deepEqual(await progress(id), ['committed', 'synced']);
});

/** The seller goes on with the plan, and sees how far its listing is. */
async function goOn(id: string) {
  // A refusal is expected while a result is uncertain. It is dropped here, and the caller judges
  // by the progress alone.
  await act(id, 'plan_continue').catch(() => {});
  return progress(id);
}

/**
 * Lets the plans go on in another process, and kills it as soon as the sidecar has got this step for each of them. `ends`
 * says how much of it the sidecar has done by then.
 */
async function killHostDuring(type: string, ends: [id: string, end: string][]): Promise<void> {
  // The products are read while the page still lives. Their draft ids and revisions are needed
  // after the program has ended.
  const products = await Promise.all(ends.map(([id]) => read(id)));
  program.close();
  await program.ended;
  const { invoke, kill } = await openSeparately(program.root, {});
  // Each rule applies to one draft, so the same step can end differently for each product. Rules
  // and ends belong together by their index.
  const rules = products.map(({ builder_id }, index) => {
    return { type, match: { id: builder_id }, do: ends[index]?.[1] ?? '', delay_ms: 60_000 };
  });
  program.script({ step_ms: 20, rules });
  // Waits for exactly one request per draft. A draft that had sent this type before would never
  // meet this, so each type is used here only for drafts that haven't sent it yet.
  const isSent = () => products.every(({ builder_id }) => timesSent(type, builder_id) === 1);
  const answers = products.map(({ id, revision = 0, preparation }) => {
    const shown = { id, revision, preparation_revision: preparation?.revision ?? 0 };
    // The kill cuts these calls off, so their failure is expected and must not end the test.
    return invoke('sop.preparation_plan_continue', shown).catch(() => {});
  });
  while (!isSent()) await pause(20);
  // The kill runs beside the waiting, because a call to a hanging step may settle only when its
  // process dies.
  await Promise.all([...answers, kill()]);
  await open();
}

/** Ends the sidecar at each of these steps, before it is done or after. */
function killSidecarAt(steps: Record<string, 'exit' | 'exit_after'>): void {
  // These rules name no draft, so they hold for whichever product sends the step next.
  program.script({ step_ms: 20, rules: Object.entries(steps).map(([type, end]) => ({ type, do: end })) });
}

/** The seller takes one of the steps that follow an interruption. */
async function recover(id: string, step: string): Promise<void> {
  await openListing(id);
  await page.locator('.listing-bar-text > button').click();
  // The recovery buttons are inside a collapsed section, which Enter on its summary opens.
  await (await page.waitForSelector('::-p-xpath(//summary[.="高级/恢复操作"])'))?.press('Enter');
  await take(step);
}

test('an adopted plan gets to its publish tasks by itself, and does nothing twice when host or sidecar are killed', async () => {
  // The four can be made side by side, since completeProduct() only sends commands with its own id
  // and never uses the page's buttons.
  const ids = await Promise.all(['w1', 'w2', 'w3', 'w4'].map(completeProduct));
  const [first, second, third, fourth] = ids as [string, string, string, string];
  const whole = { execution_policy: BY_ITSELF };
  killSidecarAt({ 'builder.commit': 'exit_after', 'builder.authorize': 'exit_after' });
  await actOnPlan(first, 'plan_adopt', whole);
  // The sidecar ended after both steps were done, and the plan still has to arrive without help
  // from the seller.
  assert.deepEqual(await progress(first), ['committed', 'synced']);

  // Adopted but held back, so that the first commit of these three happens in the process that
  // gets killed.
  for (const id of [second, third, fourth])
    await actOnPlan(id, 'plan_adopt', { ...whole, defer_production: true });
  await killHostDuring('builder.commit', [
    [second, 'hang'],
    [third, 'half'],
    [fourth, 'lose'],
  ]);
  // The host can't tell what became of these two commits, so it reports them as uncertain and
  // doesn't begin the tasks.
  for (const id of [second, third]) assert.deepEqual(await goOn(id), ['commit_uncertain', undefined]);
  killSidecarAt({ 'builder.authorize': 'exit' });
  // The fourth commit was done and only its answer was lost. Going on finds it, and then meets the
  // sidecar that ends before it has authorized.
  await goOn(fourth);
  assert.deepEqual(await goOn(fourth), ['committed', 'authorize_uncertain']);
  // The two uncertain commits take different ways out: the one that hung is created again, the
  // half done one is checked further.
  await recover(second, '创建上架任务');
  await says('上架任务已创建，可以加入上架列表');
  await recover(third, '继续核对创建结果');
  await says('继续核对创建结果成功');

  await killHostDuring('builder.authorize', [
    [second, 'hang'],
    [third, 'lose'],
  ]);
  assert.deepEqual(await goOn(second), ['committed', 'authorize_uncertain']);
  for (const id of [second, fourth]) {
    await recover(id, '加入上架列表');
    await answer('加入列表');
    await says('已加入上架列表，尚未执行发布');
  }
  // The third is the one whose authorization was done with its answer lost. It gets to the end
  // here without a recovery step.
  for (const id of ids) assert.deepEqual(await goOn(id), ['committed', 'synced']);

  const products = await Promise.all(ids.map(read));
  const sent = (type: string) => products.map(({ builder_id }) => timesSent(type, builder_id));
  // The seller has sent the second ones.
  assert.deepEqual(sent('builder.commit'), [1, 2, 2, 1]);
  // The second and the fourth have two authorizations, one interrupted and one from the seller's
  // recovery. The third has one, because its lost answer was made good without sending again.
  assert.deepEqual(sent('builder.authorize'), [1, 2, 1, 2]);
  const tasks = await invokeFrom(page)('tasks.list', { publish_date: localDay(new Date()) });
  const titles = products.map(({ form }) => form?.title);
  const made = tasks.filter(task => titles.includes(task.商品标题));
  // A task made twice would appear twice on the left and make the lists differ, so this also shows
  // that the repeated requests created nothing extra.
  assert.deepEqual(made.map(task => task.商品标题).sort(), titles.sort());
});
