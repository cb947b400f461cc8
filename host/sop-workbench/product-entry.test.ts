import assert from 'node:assert/strict';
import { globSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { IntakeReceipt } from '../../contract/products/photo-recognition.ts';
import { writeTemplate } from '../../sidecar/product-template/write.ts';
import { testPhoto } from '../../workbench/preparation/files/test-photos.ts';
import { noReference, openService } from '../sop-api/test-service.ts';
import { enterProduct, openProductEntry } from './product-entry.ts';

test('a start is checked before its photos are kept, and says why it is refused', async t => {
  const { root, service, invoke, route } = await openService(t);
  const entry = openProductEntry({ root, invoke, jobs: service, readReference: noReference });
  const photo = await testPhoto('正面.png');
  // The receipt belongs to exactly this photo and this `request_id`. The start below has to send
  // the same ones.
  const intake_receipt = await route<IntakeReceipt>('POST', 'preparation-jobs/intake_recognize', {
    request_id: 'q1',
    images: [photo],
  });
  const data = (await writeTemplate({ 商品: [['材质', '玻璃', '']] })).toString('base64');
  const { token: template_token } = await entry.templatePreview({ name: '商品资料模板.xlsx', data });

  const start = { request_id: 'q1', name: '玻璃瓶', template_token, attachments: [photo], intake_receipt };
  // The receipt covers one photo but none is attached, so the start is refused. The empty glob
  // shows that the refusal left no image behind under `root`.
  await assert.rejects(entry.start({ ...start, attachments: [] }), /与当前原图不匹配/);
  assert.deepEqual(globSync('**/*.png', { cwd: root }), []);
  // The same token and receipt work after the refusal, so a refused start doesn't use them up.
  const { preparation } = await entry.start(start);
  assert.deepEqual(
    preparation?.attachments?.map(({ name, role }) => [name, role]),
    [
      ['商品资料模板.xlsx', undefined],
      ['正面.png', 'product_primary'],
    ],
  );
});

test('a product starts from the file that the seller chooses, never from one that the page names', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'entry-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'chosen.json');
  const started: unknown[] = [];
  const jobs = { startPlan: async (body: object) => started.push(body) as never };
  // The chooser reads this variable at each call, so a later assignment changes what the seller
  // picks.
  let chosen: string[] | null = [file];
  const host = { jobs, desktop: { chooseFiles: async () => chosen } };
  const enter = (request: object) => enterProduct(request, host);
  const forged = { source_path: '/etc/passwd', reference_paths: ['/etc/passwd'] };

  const id = 'a'.repeat(64);
  // A given `id` is enough: `startPlan` gets nothing but the id, and both forged paths are
  // dropped.
  await enter({ id, ...forged });
  await assert.rejects(enter(forged), /请打开“新建商品方案”/);
  // An array is no plan input, so the chosen file itself becomes the `source_path`.
  writeFileSync(file, '[]');
  await enter({ legacy_import: true, content: '主打容量', ...forged });
  const input = { kind: 'product-plan-input-v1', name: '收纳箱' };
  // The leading byte order mark must not stop the JSON from being read. The `source_path` inside a
  // plan input is kept as written, because it comes from the chosen file and not from the page.
  writeFileSync(file, `\uFEFF${JSON.stringify({ ...input, source_path: 'table.json' })}`);
  await enter({ legacy_import: true });
  assert.deepEqual(started, [
    { id },
    { source_path: file, content: '主打容量' },
    { ...input, source_path: 'table.json' },
  ]);

  // A plan input without a `source_path` is refused, although the file itself is readable.
  writeFileSync(file, JSON.stringify(input));
  await assert.rejects(enter({ legacy_import: true }), /请打开“新建商品方案”/);
  // One byte above the limit: 1,048,577 instead of 1,048,576.
  writeFileSync(file, ' '.repeat(1024 * 1024 + 1));
  await assert.rejects(enter({ legacy_import: true }), /过大/);
  // A closed chooser is no error. The answer is null and nothing is started.
  chosen = null;
  assert.equal(await enter({ legacy_import: true }), null);
});
