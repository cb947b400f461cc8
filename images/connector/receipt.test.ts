import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import { LARGEST_IMAGE } from '../../contract/limits.ts';
import type { DeliveredAsset, ProductionRequest } from '../../contract/products/orders.ts';
import { bytesDigest } from '../../platform/digest.ts';
import type { ConnectorPlan } from './plan-fields.ts';
import { receiptFor } from './receipt.ts';

test('a certificate that was photographed with a phone is not too large for the listing', async t => {
  const output_directory = mkdtempSync(join(tmpdir(), 'vendara-'));
  t.after(() => rmSync(output_directory, { recursive: true, force: true }));
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  const photo = sharp({ create: { width: 4000, height: 3000, channels: 3, background: '#fff', noise } });
  const bytes = await photo.jpeg().toBuffer();
  const path = join(output_directory, 'photo.jpg');
  writeFileSync(path, bytes);
  assert.ok(bytes.length < LARGEST_IMAGE);

  const qualifications = [{ id: 'q', name: '质检报告.jpg', sha256: bytesDigest(bytes), path }];
  const plan = { id: 'plan', slots: [], qualifications } as unknown as ConnectorPlan;
  const request = { input: {}, output_directory } as unknown as ProductionRequest;
  const { assets } = await receiptFor(plan, request, { evidence: '看过', ai_label_evidence: '没有' });
  const [certificate = assert.fail()] = assets as DeliveredAsset[];
  const { size } = statSync(join(output_directory, certificate.path));
  assert.ok(size < LARGEST_IMAGE, `${size}`);
});
