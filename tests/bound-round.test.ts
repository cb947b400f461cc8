/*
 * Plays two sides at once: the seller in the window, and another program that sends requests over
 * a local connection. A product is planned and prepared on the seller's side, then the other
 * program binds it to a record and creates a round of links from it. Finally the seller asks for
 * another title of one link. The order is fixed, because each step needs the revision or id that
 * the step before has left.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { PageCommand, Payload } from '../contract/commands/index.ts';
import { localDay } from '../contract/days.ts';
import type { JobView } from '../contract/products/listing-jobs.ts';
import type { NewRound } from '../contract/rounds/actions.ts';
import { agree, connect, deliverImages } from './setup/local-client.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { proposePlan } from './setup/proposed-plan.ts';
import { invokeFrom } from './setup/sellers-program.ts';

const STORES = ['recstore01', 'recstore02'];
const FACTS = { 材质: '高硼硅玻璃', 特点: '盖子密封' };

let program: OpenProgram;
let page: Page;

before(async () => {
  process.env.SOP_API_ENABLE = '1';
  program = await openProgram();
  page = await program.homePage();
});
after(() => program.end());

const read = (id: string) => invokeFrom(page)('sop.get', { id });

/** The seller acts on the product as the page shows it now. */
async function act(id: string, action: string, body: Payload = {}): Promise<JobView> {
  // Reads the revisions anew for each action, since the action before may have raised them. Fields
  // in `body` win over these, as they are spread last.
  const { revision, preparation } = await read(id);
  const { revision: preparation_revision, operation_plan } = preparation ?? {};
  const shown = { id, revision, preparation_revision, plan_revision: operation_plan?.revision };
  return invokeFrom(page)(
    `sop.preparation_${action}` as PageCommand,
    { ...shown, ...body } as never,
  ) as never;
}

/** The titles of the round as its page shows them. */
function titles(): Promise<string[]> {
  return page.$$eval('.reviewed-link header strong', all => all.map(({ textContent }) => textContent ?? ''));
}

test('another program binds a product, and the seller gets a new title from its confirmed facts', async () => {
  const id = await proposePlan(page, FACTS);
  const { form } = await read(id);
  // The product itself is prepared for the first store only, while the round further down names
  // both.
  const place = { store_id: 'recstore01', store_ids: STORES.slice(0, 1), publish_date: localDay(new Date()) };
  const qualification = { status: 'not_applicable', source: '类目规则' };
  await act(id, 'save', { form: { ...form, ...place }, data: { qualification } });
  // One after the other: each step builds on the result of the last, and `act` has to read the
  // revisions in between.
  for (const step of ['listing_prepare', 'verify_store', 'plan_continue']) await act(id, step);

  const send = await connect(program.root);
  await deliverImages(program.root, await read(id));
  const job = `listing-jobs/${id}`;
  // The check answers with a revision of its own, and the binding has to name that one.
  const { revision } = await send('POST', `${job}/check`, { revision: (await read(id)).revision });
  // Not awaited here, because the request is answered only after the seller has agreed in the
  // window. Waiting at this point would never reach the line that agrees.
  const binding = send('POST', `${job}/prepare-bind`, { revision, confirmed: true });
  assert.match(await agree(page, '创建记录'), /只创建商品记录.*不会上架/);
  const { record_id: parent_record_id } = await binding;
  const order = { parent_record_id, store_record_ids: STORES, link_count: 2, request_key: 'round-1' };
  // Each call sends the same `request_key`, and `changes` come last, so they can add to the order
  // or replace parts of it.
  const create = (changes = {}) =>
    send<NewRound>('POST', 'multi-link', { action: 'v2_create', ...order, job_id: id, ...changes });
  // What was confirmed comes from the program itself, whatever else is sent.
  const { plan_id } = await create({ _trusted_electron_capture: { title: { facts: [] } } });
  // The same key again gives the same plan: a repeated request doesn't start a second round.
  assert.equal((await create()).plan_id, plan_id);
  await send('POST', 'multi-link', { action: 'v2_generate', plan_id, components: ['title'] });

  await page.locator('.nav-menu button[data-page=tasks]').click();
  await page.locator('[role=tab] ::-p-text(多链接任务)').click();
  await page.locator('::-p-xpath(//tr//button[contains(., "详情")])').click();
  // Both titles have to be there before the first is remembered, otherwise the change further down
  // couldn't be told from the page still loading.
  await page.waitForFunction(() => document.querySelectorAll('.reviewed-link header strong').length === 2);
  const [first = '', second] = await titles();
  await page.locator('[aria-label="链接 1"] ::-p-text(换标题)').click();
  await page.waitForFunction(
    first => document.querySelector('.reviewed-link header strong')?.textContent !== first,
    {},
    first,
  );
  const [renewed = '', same] = await titles();
  // Only link 1 was asked for a new title, so that of link 2 has to stay.
  assert.equal(same, second);
  // The listing itself doesn't say the second.
  for (const fact of ['玻璃保鲜盒', FACTS.特点]) assert.ok(renewed.includes(fact), renewed);
});
