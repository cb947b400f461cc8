/*
 * Takes a product from delivery to publication twice: once as another program does it, with
 * requests to the local service, and once as the seller does it, with commands sent from the page.
 * In both, a revision travels from each answer into the next request, and the seller's agreement
 * in the page comes between the start of the execution and its end. All tests share one program,
 * and the last one closes it, so it has to stay last.
 */
import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { PageCommand, Payload } from '../contract/commands/index.ts';
import type { JobView } from '../contract/products/listing-jobs.ts';
import { deliver } from '../host/sop-api/test-service.ts';
import { agree, connect } from './setup/local-client.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';

let program: OpenProgram;
let page: Page;

before(async () => {
  process.env.SOP_API_ENABLE = '1';
  program = await openProgram();
  program.script({ step_ms: 20 });
  page = await program.homePage();
});
after(() => program.end());

/** Sends a command from the page. */
function invoke<T = JobView>(type: PageCommand, payload: Payload = {}): Promise<T> {
  return page.evaluate(
    (type, payload) => window.listingApp.invoke(type, payload),
    type,
    payload,
  ) as Promise<T>;
}

/**
 * Asks again every 50 ms until the state is something other than 'executing'. A failed job ends
 * the loop as well, so callers have to check the state themselves. The loop has no time limit.
 */
async function finished(id: string): Promise<JobView> {
  for (;;) {
    const job = await program.router.invoke('sop.get', { id });
    if (job.state !== 'executing') return job;
    await pause(50);
  }
}

test('another program delivers a folder of images, the seller agrees, and the listing is published', async () => {
  const send = await connect(program.root);
  const job = await send('POST', 'listing-jobs', { external_request_id: 'order-7', schema_version: 1 });
  const { id, revision } = await send('PUT', `listing-jobs/${job.id}/materials`, deliver(job));
  const checked = await send('POST', `listing-jobs/${id}/check`, { revision });
  // Kept as a promise, because the agreement is given by the next line. Awaiting it here would
  // stop the test before anyone can agree.
  const execution = send('POST', `listing-jobs/${id}/execute`, { revision: checked.revision });
  assert.match(await agree(page), /折叠收纳箱[\s\S]*蓝色[\s\S]*39\.9/);
  assert.equal((await execution).state, 'executing');

  const done = await finished(id);
  // The job's own error is the message of the assertion, so a failed run tells its reason.
  assert.equal(done.state, 'finished', done.error ?? '');
  const [run] = await program.router.invoke('runs.list', { product_code: done.code });
  assert.equal(run?.status, '已发布');
  assert.equal(run?.product_id, done.result?.results[0]?.product_id);
});

test('a manifest becomes a listing that the seller completes and publishes in the window', async () => {
  const folder = join(program.root, 'prepared');
  const { assets, form } = deliver({ materials_directory: folder });
  const manifest = {
    title: form.title,
    skuDraft: [{ specification: '蓝色', quantityLabel: '1个', price: 19.9, stock: 20 }],
    assets: assets.map(({ path, sha256 }) => ({
      kind: path.split('/')[0],
      path: join(folder, path),
      sha256,
    })),
    store: '暖屿家居旗舰店',
  };
  const file = join(folder, 'manifest.json');
  writeFileSync(file, JSON.stringify(manifest));

  // The wait starts before the command that opens the chooser, or the chooser could appear
  // unnoticed. The import settles only after the file is accepted.
  const chooser = page.waitForFileChooser();
  const imported = invoke('sop.import');
  await (await chooser).accept([file]);
  const { id, builder_id = '', ...job } = await imported;
  assert.equal(job.form?.store_id, 'recstore01');

  // The manifest gives its SKU no image. The first asset of category 'sku' is put into all SKUs
  // here.
  const image = job.assets?.find(asset => asset.category === 'sku')?.id ?? '';
  const skus = job.form?.skus?.map(sku => ({ ...sku, image }));
  const { category1, category2, category3, publish_date, attributes } = form;
  // The later fields win over the imported form, so the categories, date, attributes and SKUs are
  // replaced and the rest stays as imported.
  const complete = { ...job.form, category1, category2, category3, publish_date, attributes, skus };
  const saved = await invoke('builder.save', { id: builder_id, revision: job.revision, form: complete });
  const checked = await invoke('sop.check', { id, revision: saved.revision });
  const execution = invoke('sop.execute', { id, revision: checked.revision });
  await agree(page);
  await execution;
  const done = await finished(id);
  assert.equal(done.state, 'finished', done.error ?? '');
  assert.equal(done.result?.results[0]?.status, '已发布');
});

test('once the program has ended, one file holds all listing jobs, as earlier versions and backups expect', async () => {
  program.close();
  await program.ended;
  // Read only after the program has ended, since it may write until then. The filter also catches
  // names such as 'jobs.json.1', so a leftover beside the file fails the test.
  const files = readdirSync(join(program.root, 'runtime/sop-api'));
  assert.deepEqual(
    files.filter(name => name.startsWith('jobs.json')),
    ['jobs.json'],
  );
});
