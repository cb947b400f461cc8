import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { IntakeReceipt } from '../../contract/intake.ts';
import { testPhoto } from '../../workbench/preparation/test-photos.ts';
import { openService } from '../sop-api/test-service.ts';
import { openProductEntry } from './product-entry.ts';

const TEMPLATE = new URL('../../resources/templates/商品资料模板.xlsx', import.meta.url);

test('a start is checked before its photos are kept, and says why it is refused', async t => {
  const { root, service, invoke, route } = await openService(t);
  const entry = openProductEntry({ root, invoke, jobs: service });
  const photo = await testPhoto('正面.png');
  const intake_receipt = await route<IntakeReceipt>('POST', 'preparation-jobs/intake_recognize', {
    request_id: 'q1',
    images: [photo],
  });
  const data = readFileSync(TEMPLATE).toString('base64');
  const { token: template_token } = await entry.templatePreview({ name: '商品资料模板.xlsx', data });

  const start = { request_id: 'q1', name: '玻璃瓶', template_token, attachments: [photo], intake_receipt };
  await assert.rejects(entry.start({ ...start, attachments: [] }), /与当前原图不匹配/);
  assert.deepEqual(globSync('**/*.png', { cwd: root }), []);
  await assert.rejects(entry.start(start), /^Error: 商品方案功能尚未开放$/);
  await assert.rejects(
    entry.referencePreview({ url: 'https://mobile.yangkeduo.com/goods.html?goods_id=1' }),
    /商品链接读取功能尚未开放/,
  );
});
