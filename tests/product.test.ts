/*
 * Follows one product from a source table and photos to a published listing. The three tests build
 * on each other: the first makes priced SKUs and a title, the second has their images delivered
 * while the program is killed, and the third publishes the result. They share the product's id and
 * the program, which is opened again on the same folder after the kill. Each command carries
 * revisions read just before it, through current().
 */
import assert from 'node:assert/strict';
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { PageCommand, Payload } from '../contract/commands/index.ts';
import type { JobView } from '../contract/products/listing-jobs.ts';
import type { ProductionRequest } from '../contract/products/orders.ts';
import type { MatrixPreview } from '../contract/products/preparation.ts';
import type { ProductSource } from '../contract/skus/source-tables.ts';
import { FORM, sidecarRequests } from '../host/sop-api/test-service.ts';
import { TEST_MAPPING } from '../skus/tables/test-table.ts';
import { drawImages } from '../workbench/preparation/orders/test-order.ts';
import { agree } from './setup/local-client.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { continueElsewhere } from './setup/second-process.ts';

const PRODUCER = 'photo-studio';

let program: OpenProgram;
let page: Page;
let product = '';

before(open);
after(() => program.end());

async function open(): Promise<void> {
  process.env.SOP_API_ENABLE = '1';
  // Without a program yet, the root is undefined. After the kill it is the old one, which keeps
  // the product.
  program = await openProgram(program?.root);
  program.script({ step_ms: 20 });
  page = await program.homePage();
}

/** Sends a command from the page. */
function invoke<T = JobView>(type: PageCommand, payload: Payload = {}): Promise<T> {
  // The function runs inside the browser, so the type and the payload are handed over as arguments
  // and can't be taken from the surrounding scope.
  return page.evaluate(
    (type, payload) => window.listingApp.invoke(type, payload as never),
    type,
    payload,
  ) as Promise<T>;
}

async function current(): Promise<Payload> {
  // Read before each action, because nearly every step here changes the product and an older
  // revision would no longer describe it.
  const { revision, preparation } = await invoke('sop.get', { id: product });
  return { id: product, revision, preparation_revision: preparation?.revision };
}

/** Acts on the product as it is now. */
async function act<T = JobView>(action: string, body: Payload = {}): Promise<T> {
  return invoke<T>(`sop.preparation_${action}` as PageCommand, { ...(await current()), ...body });
}

/** Checks the listing as it is now. */
async function check(): Promise<JobView> {
  return invoke('sop.check', await current());
}

/** Chooses files for the product in the program's dialog. */
async function attach(files: string[]): Promise<JobView> {
  const chooser = page.waitForFileChooser();
  // The command isn't awaited yet, since it can't finish before files are chosen. The wait for the
  // chooser starts even earlier, so that its opening isn't missed.
  const attached = act('attach');
  await (await chooser).accept(files);
  return attached;
}

test('a source table and photos become priced SKUs and a title', async () => {
  const { id } = await invoke('sop.preparation_create', {
    name: '玻璃保鲜盒',
    source: '供应商来源表',
    external_request_id: 'product-1',
  });
  product = id;
  const source = await program.router.invoke('builder.sop_sources', { product_entry: true });
  const { source_path = '', image_paths = [] } = source as ProductSource;
  const { preparation, form } = await attach([source_path, ...image_paths]);
  // Only images have dimensions, so this counts the photos and leaves out the table, which is
  // recognized further down by its snapshot.
  assert.equal(preparation?.attachments?.filter(({ dimensions }) => dimensions).length, 3);

  // Title and SKUs are taken out of the sample form, because the steps below have to produce them.
  const { title, skus, ...listing } = FORM;
  const fact = { id: 'f1', field: '材质', value: '玻璃', source: '包装盒' };
  await act('save', {
    form: { ...form, ...listing, spec1: '规格', spec2: '数量' },
    data: {
      direction: '家用收纳，密封耐热',
      facts: [{ ...fact, status: 'pending' }],
      pricing: { mode: 'source_plus', multiplier: '2' },
      qualification: { status: 'not_applicable', source: '类目规则' },
    },
  });
  await act('verify_store');
  await assert.rejects(check(), /facts：事实缺少依据或仍待确认/);
  await act('save', { data: { facts: [{ ...fact, status: 'confirmed' }] } });

  const table = preparation?.attachments?.find(({ snapshot }) => snapshot);
  // The preview's token stands for this selection and mapping, and apply_matrix takes the token in
  // place of the rows.
  const preview = await act<MatrixPreview>('matrix', {
    attachment_id: table?.id,
    spu_codes: table?.snapshot?.spus.map(({ code }) => code),
    mapping: { ...TEST_MAPPING, scope_review: true },
  });
  await act('apply_matrix', { token: preview.token });
  await act('confirm');
  const { titles, request_id } = await act<{ titles: string[]; request_id: string }>('titles');
  // Takes the second proposal, so the title found at the end can't be the first one filled in by
  // default.
  await act('title_select', { request_id, title: titles[1] });
  // Confirmed again, because choosing a title has changed the product since the last time.
  await act('confirm');
  const made = await act('sku_produce');
  assert.equal(made.form?.title, titles[1]);
  assert.equal(made.form?.skus?.length, 10);
  assert.ok(made.form.skus.every(({ price }) => Number(price) > 0));
});

test('images that a local client delivers arrive once, also when the program is killed meanwhile', async () => {
  await act('confirm');
  const order = await act<ProductionRequest>('request', { module: 'images' });
  const { root } = program;
  const { send, kill } = await continueElsewhere(program);
  const { id: request_id, input_revision, input_digest } = order;
  // The producer claims the order first and then names itself, the order's revision and its digest
  // again in the receipt.
  await send('POST', `preparation-jobs/${product}/claim`, { request_id, producer: PRODUCER });
  const skus = order.input.form?.skus?.map(({ id }) => id);
  const receipt = {
    job_id: product,
    builder_id: order.builder_id,
    request_id,
    input_revision,
    input_digest,
    producer: PRODUCER,
    receipt_id: 'studio-1',
    evidence: '逐张看图',
    assets: await drawImages(order, skus),
  };
  // The images arrive in the draft, but nobody hears of it.
  program.script({ step_ms: 20, rules: [{ type: 'builder.import_folder', do: 'lose' }] });
  const delivery = send('POST', `preparation-jobs/${product}/receipt`, receipt).catch(() => {});
  const imports = () => sidecarRequests(root, 'builder.import_folder').length;
  // The kill has to wait until the import has reached the sidecar. Earlier, there would be nothing
  // to recover.
  while (imports() === 0) await pause(20);
  await Promise.all([delivery, kill()]);

  await open();
  const { state, assets, preparation } = await invoke('sop.get', { id: product });
  assert.equal(state, 'editing');
  assert.equal(preparation?.requests?.[request_id]?.state, 'completed');
  // The 21 images are 10 main, 1 detail and 10 SKU images, as the builder shows in the next test.
  // One import in the log means that the restart found them and didn't fetch them again.
  assert.deepEqual([assets?.length, imports()], [21, 1]);
  // The images leave no issue behind. What remains is the stock of the tenth SKU, which has index
  // 9.
  assert.deepEqual(
    preparation?.issues?.map(({ field }) => field),
    ['skus.9.stock'],
  );
});

test('a changed photo stops the check, and the finished listing is published once', async () => {
  const { preparation, form, builder_id = '' } = await invoke('sop.get', { id: product });
  // Fills in 20 where the stock is missing or zero and keeps the other numbers.
  const skus = form?.skus?.map(sku => ({ ...sku, stock: sku.stock || 20 }));
  await act('save', { form: { ...form, skus } });
  await act('confirm');
  await act('sku_produce');
  const [photo] = preparation?.attachments?.filter(({ dimensions }) => dimensions) ?? [];
  const file = join(program.root, 'runtime/sop-api/jobs', product, photo?.relative ?? '');
  // The original bytes are kept, because the photo must be whole again before the check that
  // allows publishing.
  const bytes = readFileSync(file);
  appendFileSync(file, 'x');
  await assert.rejects(check(), new RegExp(`原始附件已变化：“${photo?.name}”`));
  writeFileSync(file, bytes);

  await page.evaluate(id => localStorage.setItem('builder.selected', id), builder_id);
  await page.locator('.nav-menu button[data-page=builder]').click();
  const title = await page.waitForSelector('#builder-title');
  assert.equal(await title?.evaluate(field => (field as HTMLInputElement).value), form?.title);
  const counts = await page.$$eval('.image-kinds button > span:first-child', kinds =>
    kinds.map(({ textContent }) => textContent),
  );
  assert.deepEqual(counts.slice(0, 3), ['主图 10 张', '详情图 1 张', 'SKU图 10 张']);

  const checked = await check();
  // Not awaited here, since it waits for the agreement that the next line gives on the page.
  const execution = invoke('sop.execute', { id: product, revision: checked.revision });
  await agree(page);
  await execution;
  // The command returns while the work may still be going on, so the state is polled until it is
  // no longer executing.
  let job = await invoke('sop.get', { id: product });
  while (job.state === 'executing') {
    await pause(50);
    job = await invoke('sop.get', { id: product });
  }
  assert.equal(job.state, 'finished', job.error ?? '');
  assert.equal(job.result?.results[0]?.status, '已发布');
  // The log covers the whole run with its restart, so the listing was committed once in all of it.
  assert.equal(sidecarRequests(program.root, 'builder.sop_commit').length, 1);
});
