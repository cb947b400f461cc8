/*
 * Sends commands through the dispatcher from createDispatcher and compares what its collaborators
 * were asked with what is expected. The collaborators from standIns write to one array, so its
 * entries show who was asked, with what and in which order. A row in a case table pairs a command
 * with its expected calls or error. Chosen files and templates are real ones in a temporary
 * folder.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import { createDispatcher, type DispatcherOptions } from './index.ts';

type Call = unknown[];

/**
 * 64 lower-case hexadecimal digits, the form that jobId demands.
 */
const ID = 'a1'.repeat(32);
const JOB = `/api/v1/listing-jobs/${ID}`;
const PREPARATION = `/api/v1/preparation-jobs/${ID}`;

/** A workbench whose collaborators note what they are asked. Dialogs answer with the given path, or are cancelled. */
function standIns({ root = '/nowhere', chosen }: { root?: string; chosen?: string } = {}) {
  const calls: Call[] = [];
  // The fixed names come first in an entry, then the received arguments. The route function has no
  // name, so its entries begin with the HTTP method.
  const noted =
    (...name: unknown[]) =>
    async (...received: unknown[]) => {
      calls.push([...name, ...received]);
      return 'answered';
    };
  const service = { route: noted(), attach: noted('attach') };
  const options = {
    root,
    resources: join(root, 'resources'),
    service: service as unknown as DispatcherOptions['service'],
    invoke: noted('invoke') as unknown as DispatcherOptions['invoke'],
    desktop: {
      async chooseFiles({ multiple = false }) {
        calls.push(['files', multiple]);
        return chosen ? [chosen] : null;
      },
      // Unlike chooseFiles, this dialog leaves no entry in calls.
      chooseSaveTarget: async () => chosen ?? null,
    },
    productEntry: {
      source: noted('source'),
      start: noted('start'),
      templatePreview: noted('template'),
      referencePreview: noted('reference'),
    },
    imagePrompt: noted('prompt'),
  };
  return { dispatch: createDispatcher(options), calls };
}

async function temporaryFolder(t: { after(end: () => Promise<void>): void }): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'workbench-'));
  t.after(() => rm(folder, { recursive: true }));
  return folder;
}

test('every command reaches the one that answers it', async t => {
  const record = join(await temporaryFolder(t), 'record.json');
  // JSON.parse refuses a byte-order mark, so the record can only arrive if the mark is dropped
  // first.
  await writeFile(record, '\uFEFF{"claims":[1]}');
  const payload = { id: ID, revision: 3, other: 'kept' };
  // The record in the payload has to lose against the one from the chosen file, so the expected
  // call spreads confirmed last.
  const claims = { ...payload, action: 'sku_claims_import', record: 'forged' };
  // With a target, the attach dialog is expected to allow one file, and without one several.
  const target = { ...payload, target: { kind: 'detail' } };
  const confirmed = { record: { claims: [1] } };

  const cases: [type: string, payload: Payload, ...calls: Call[]][] = [
    ['sop.list', {}, ['GET', '/api/v1/listing-jobs']],
    ['sop.get', payload, ['GET', JOB]],
    ['sop.check', payload, ['POST', `${JOB}/check`, { revision: 3 }]],
    ['sop.execute', payload, ['POST', `${JOB}/execute`, { revision: 3 }]],
    ['sop.product_sources', payload, ['source', payload]],
    ['sop.product_template_preview', payload, ['template', payload]],
    ['sop.product_reference_preview', payload, ['reference', payload]],
    ['sop.plan_start', payload, ['start', payload]],
    ['sop.image_prompt', payload, ['prompt', payload]],
    ['sop.builder_publish_check', payload, ['POST', '/api/v1/builder-publish-check', payload]],
    ['sop.builder_sku_copy', payload, ['POST', '/api/v1/builder-sku-copy', payload]],
    [
      'sop.builder_sku_copy',
      claims,
      ['files', false],
      ['POST', '/api/v1/builder-sku-copy', { ...claims, ...confirmed }],
    ],
    ['sop.preparation_create', payload, ['POST', '/api/v1/preparation-jobs', payload]],
    [
      'sop.preparation_intake_recognize',
      payload,
      ['POST', '/api/v1/preparation-jobs/intake_recognize', payload],
    ],
    ['sop.preparation_attach', payload, ['files', true], ['attach', ID, payload, [record]]],
    ['sop.preparation_attach', target, ['files', false], ['attach', ID, target, [record]]],
    [
      'sop.preparation_sku_claims_import',
      payload,
      ['files', false],
      ['POST', `${PREPARATION}/sku_claims_import`, { ...payload, ...confirmed }],
    ],
    ['sop.preparation_plan_generate', payload, ['POST', `${PREPARATION}/plan_generate`, payload]],
    ['sop.preparation_image_workbench', payload, ['POST', `${PREPARATION}/image_workbench`, payload]],
  ];
  for (const [type, payload, ...expected] of cases) {
    const { dispatch, calls } = standIns({ chosen: record });
    assert.equal(await dispatch(type, payload), 'answered', type);
    assert.deepEqual(calls, expected, type);
  }
});

test('what names no job or no command of the workbench goes nowhere', async () => {
  const { dispatch, calls } = standIns();
  // The id with /../x begins with a valid id, so a pattern without an end anchor would accept it.
  // An array with one id turns into the text of that id when a pattern tests it, so the type
  // matters as well. The last two rows have a valid id and fail by their command.
  const cases: [type: string, id: unknown, message: RegExp][] = [
    ['sop.get', ID.toUpperCase(), /任务编号有误/],
    ['sop.execute', `${ID}/../x`, /任务编号有误/],
    ['sop.preparation_attach', undefined, /任务编号有误/],
    ['sop.preparation_sku_claims_import', '', /任务编号有误/],
    ['sop.preparation_plan_generate', [ID], /任务编号有误/],
    ['sop.preparation_receipt', ID, /不支持的命令：sop.preparation_receipt/],
    ['sop.product_classification_recommend', ID, /不支持的命令/],
  ];
  for (const [type, id, message] of cases) await assert.rejects(dispatch(type, { id }), message, type);
  // Commands that open a dialog must also refuse a bad id before they show it.
  assert.deepEqual(calls, []);
});

test('a cancelled dialog changes nothing', async () => {
  const { dispatch, calls } = standIns();
  // No sample lies below /nowhere, so sop.sample falls back to the file dialog.
  const cases: [type: string, payload: Payload][] = [
    ['sop.import', {}],
    ['sop.sample', {}],
    ['sop.preparation_attach', { id: ID }],
    ['sop.preparation_sku_claims_import', { id: ID }],
    ['sop.builder_sku_copy', { action: 'sku_claims_import' }],
  ];
  for (const [type, payload] of cases) assert.equal(await dispatch(type, payload), null, type);
  assert.deepEqual(new Set(calls.map(([name]) => name)), new Set(['files']));
});

test('the product template is copied to where the seller wants it', async t => {
  const root = await temporaryFolder(t);
  const path = join(root, 'mine.xlsx');
  const { dispatch } = standIns({ root, chosen: path });
  const download = (format = 'xlsx') => dispatch('sop.product_template_download', { format });

  // The pattern is matched against the error as text, hence the "Error: " at its start. No
  // template exists yet, so this also shows that the format is checked before the file is looked
  // for.
  await assert.rejects(download('csv'), /^Error: 商品资料模板仅支持Excel（.xlsx）$/);
  await assert.rejects(download(), /找不到商品资料模板/);
  // The content of each template is the name of its folder, so the copy tells where it came from.
  // In the second round both exist, and the one in resources has to win and replace the first
  // copy.
  for (const folder of ['templates', 'resources/templates']) {
    await mkdir(join(root, folder), { recursive: true });
    await writeFile(join(root, folder, '商品资料模板.xlsx'), folder);
    assert.deepEqual(await download(), { ok: true, path });
    assert.equal(await readFile(path, 'utf8'), folder);
  }
  // The templates exist by now, so the missing path alone leads to this answer, which is an object
  // and not null.
  const cancelled = standIns({ root }).dispatch('sop.product_template_download', { format: 'xlsx' });
  assert.deepEqual(await cancelled, { cancelled: true });
});
