import assert from 'node:assert/strict';
import { mkdirSync, readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import { brotliDecompressSync } from 'node:zlib';
import type { Page } from 'puppeteer-core';
import { openPromise } from 'yauzl';
import type { Payload } from '../contract/commands/index.ts';
import { localDay } from '../contract/days.ts';
import type { JobView } from '../contract/products/listing-jobs.ts';
import { sidecarRequests } from '../host/sop-api/test-service.ts';
import { pageOf } from '../platform/desktop/index.ts';
import { clicksOn } from './setup/clicks.ts';
import { connect } from './setup/local-client.ts';
import { type OpenProgram, openProgram, projectFolder } from './setup/program.ts';

/**
 * `project.zip` is a project folder as version 0.1.0 leaves it, and `answers.json.br` what that version answers when it is
 * opened in another place. Sellers have such folders, so a later version never makes these files again. An answer that
 * changes on purpose is left out of the comparison below, with the reason.
 *
 * The folder was filled with the same commands that the pages and other programs send, with the local sidecar, and without its
 * logs. The clock was set to March 2026: what the marketplace says about a category holds for a day, and has expired whenever
 * this runs. Besides the products named here, there are 高硼硅玻璃保鲜盒 (in preparation, from a source table) and 布艺脏衣篮
 * (published).
 */
const STORED = fileURLToPath(new URL('stored-products/', import.meta.url));

/** Its plan waits for the seller. The images are saved in two versions: one has them all, the other one fewer. */
const UNDER_REVIEW = '折叠收纳箱';
/** Its images were delivered, and nothing of it has reached a store. */
const ADOPTED = '玻璃饭盒';
/** It was adopted, and then the words around its SKU texts were replaced. */
const CHANGED = '桌面收纳盒';
/** A draft without a product. The seller has filled it in, and replaced words in its SKU texts. */
const FILLED_BY_HAND = 'b0006';

let program: OpenProgram;
let page: Page;
let send: Awaited<ReturnType<typeof connect>>;
const { button, fill, says } = clicksOn(() => page);

before(async () => {
  const root = projectFolder();
  await unpack(join(STORED, 'project.zip'), root);
  process.env.SOP_API_ENABLE = '1';
  program = await openProgram(root);
  program.script({ step_ms: 20 });
  page = await pageOf(program.window);
  send = await connect(root);
});
after(() => program.end());

async function unpack(archive: string, folder: string): Promise<void> {
  const zip = await openPromise(archive, { lazyEntries: true });
  for await (const entry of zip.eachEntry()) {
    const path = join(folder, entry.fileName);
    mkdirSync(dirname(path), { recursive: true });
    await writeFile(path, await zip.openReadStreamPromise(entry));
  }
}

/** The answer, or the reason why there is none. The folder's place and the tokens of previews are new each time. */
async function read<T = Payload>(method: string, path: string, body?: Payload): Promise<T> {
  const answer = await send<Payload>(method, path, body).catch(({ message }) => ({ refused: message }));
  const text = JSON.stringify(answer, (name, value) => (name === 'token' ? undefined : value));
  return JSON.parse(text.replaceAll(program.root, '<project>'));
}

function revisionsOf({ revision, preparation }: JobView): Payload {
  return { revision, preparation_revision: preparation?.revision };
}

async function readProduct(job: JobView): Promise<Payload> {
  const { id, builder_id } = job;
  const look = (action: string, body: Payload = {}) =>
    read('POST', `preparation-jobs/${id}/${action}`, { ...revisionsOf(job), ...body });
  return {
    product: await read('GET', `preparation-jobs/${id}`),
    review: await look('review'),
    texts: await look('plan_copy_status'),
    originals: await look('sku_copy_preview', { restore: true, persist: false }),
    publication: await read('POST', 'builder-publish-check', { builder_id }),
  };
}

async function readDraft(builder_id: string): Promise<Payload> {
  const look = <T>(action: string, body: Payload = {}) =>
    read<T>('POST', 'builder-sku-copy', { builder_id, action, ...body });
  const draft = await look<JobView>('get');
  return { draft, originals: await look('sku_copy_preview', { ...revisionsOf(draft), restore: true }) };
}

/** Sentences for the seller, which get better words. What they are about stands beside them. */
const SENTENCE = /\/(?:reason|user_action|blocking_items\/\d+|issues\/\d+\/message)$/;

/** Where two answers differ. Whole ones would be megabytes of output. */
function differences(before: unknown, now: unknown, place = ''): string[] {
  if (isDeepStrictEqual(before, now)) return [];
  if (SENTENCE.test(place) && typeof before === 'string' && typeof now === 'string') return [];
  if (!hasParts(before) || !hasParts(now) || Array.isArray(before) !== Array.isArray(now))
    return [`${place}: ${shorten(before)} → ${shorten(now)}`];
  const names = new Set([...Object.keys(before), ...Object.keys(now)]);
  return Array.from(names).flatMap(name => differences(before[name], now[name], `${place}/${name}`));
}

function hasParts(value: unknown): value is Payload {
  return typeof value === 'object' && value !== null;
}

function shorten(value: unknown): string {
  return String(JSON.stringify(value)).slice(0, 200);
}

function assertSame(before: unknown, now: unknown): void {
  assert.deepEqual(differences(before, now).slice(0, 30), []);
}

test('products of an earlier version are read as they were', async () => {
  const jobs = await read<JobView[]>('GET', 'listing-jobs');
  const answers: Payload = {};
  for (const job of jobs) answers[job.preparation?.name ?? ''] = await readProduct(job);
  answers[FILLED_BY_HAND] = await readDraft(FILLED_BY_HAND);
  const recorded = JSON.parse(brotliDecompressSync(readFileSync(join(STORED, 'answers.json.br'))).toString());
  // Two of its images lack something. They aren't ordered any more.
  recorded[UNDER_REVIEW].product.preparation.image_layers.plan.count -= 2;
  assertSame(recorded, answers);

  const products = Object.values<Payload>(recorded).flatMap(({ product }) => product ?? []);
  assertSame(products, jobs);
});

async function find(name: string): Promise<JobView> {
  const jobs = await send<JobView[]>('GET', 'listing-jobs');
  return jobs.find(({ preparation }) => preparation?.name === name) as JobView;
}

test('the seller goes to another saved version of the image plan and back, and each has its images', async () => {
  const job = await find(UNDER_REVIEW);
  const imagesOf = ({ preparation }: JobView) =>
    preparation?.operation_plan?.image_draft?.images.map(({ id }) => id);
  const switchTo = async (image_plan_id?: string) => {
    const request = { operation: 'switch', image_plan_id, ...revisionsOf(await find(UNDER_REVIEW)) };
    await send('POST', `preparation-jobs/${job.id}/image_workbench`, request);
    return imagesOf(await find(UNDER_REVIEW));
  };
  const [first, second] = job.preparation?.image_plans ?? [];
  assert.equal((await switchTo(first?.image_plan_id))?.length, 31);
  assert.deepEqual(await switchTo(second?.image_plan_id), imagesOf(job));
});

test('from the plan, the seller finds what was changed since its adoption, and takes it back', async () => {
  const { id } = await find(CHANGED);
  await page.waitForSelector('main[data-action-page=home]');
  await page.evaluate(id => localStorage.setItem('sop.selected', id), id);
  await page.locator('.nav-menu button[data-page=new-product]').click();
  await page.locator('::-p-xpath(//button[normalize-space(.)="核对与采用"])').click();
  for (const step of ['查看改动', '改回方案内容']) await (await button(step).waitHandle()).press('Enter');
  await says('待准备');
  const { form } = await find(CHANGED);
  assert.deepEqual(
    form?.skus?.map(({ value1 }) => value1),
    ['三层抽屉', '五层抽屉'],
  );
  await page.locator('.nav-menu button[data-page=home]').click();
});

test('the adopted product is published once, on the day that the seller chooses', async () => {
  const { id, builder_id = '' } = await find(ADOPTED);
  await page.waitForSelector('main[data-action-page=home]');
  await page.evaluate(id => localStorage.setItem('builder.selected', id), builder_id);
  await page.locator('.nav-menu button[data-page=builder]').click();
  await fill('#builder-date', localDay(new Date()));
  await page.keyboard.press('Enter');
  for (const step of ['继续上架', '确认发布']) await (await button(step).waitHandle()).press('Enter');
  await says('全部店铺已发布');
  const { runtime } = await send('GET', `listing-jobs/${id}`);
  assert.deepEqual(
    runtime?.map(({ status }) => status),
    ['已发布'],
  );
  for (const step of ['builder.commit', 'builder.authorize', 'tasks.run'])
    assert.equal(sidecarRequests(program.root, step).length, 1, step);
});
