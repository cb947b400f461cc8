/*
 * Measures a generated picture and uses the report to try out requireStyles. The picture passes
 * with its own report. It is refused without a report or with other styles in the receipt, and a
 * different picture is refused with a borrowed report.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { DEFAULT_VISUAL, type StoreStyleProfile } from '../../../../contract/images/store-styles.ts';
import type { DeliveredAsset } from '../../../../contract/products/orders.ts';
import { inspect } from '../../../../images/local/sop-store-style-quality.ts';
import { bytesDigest, writtenDigest } from '../../../../platform/digest.ts';
import { testPhoto } from '../../files/test-photos.ts';
import { requireStyles } from './store-styles.ts';

test('images for stores with a style are only accepted with a true report about their pixels', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'styles-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const size = 512;
  // The first picture has a subject of 312 pixels with 100 of paper on each side, which makes 512,
  // the size that deliver states.
  const [white, dark] = await Promise.all(
    [
      { paper: 100, width: size - 200, height: size - 200 },
      { width: size, height: size },
    ].map(async look => {
      return Buffer.from((await testPhoto('a.png', look)).data, 'base64');
    }),
  );
  const style_profiles = [{ visual: DEFAULT_VISUAL } as StoreStyleProfile];
  const method = 'local_standard_hero';
  const report = await inspect({
    bytes: white as Buffer,
    method,
    visual: DEFAULT_VISUAL,
    profile_digest: writtenDigest(style_profiles),
    analysis: { subject_rect: { x: 100, y: 100, width: size - 200, height: size - 200 } },
  });
  // The file is written anew each time and its digest is taken from the same bytes, so no delivery
  // fails for a wrong hash.
  const deliver = (bytes: Buffer, changes: Partial<DeliveredAsset>, styles: unknown = style_profiles) => {
    writeFileSync(join(folder, '1.png'), bytes);
    const image = {
      kind: 'main',
      path: '1.png',
      sha256: bytesDigest(bytes),
      width: size,
      height: size,
      source: method,
    };
    const work = { body: { style_profiles: styles } } as unknown as Parameters<typeof requireStyles>[0];
    return requireStyles(work, { style_profiles }, [{ ...image, ...changes } as DeliveredAsset], folder);
  };
  await deliver(white as Buffer, { style_review: report });
  // The digest in the report is changed to that of the dark picture. Only the measured pixels can
  // still give it away.
  const claimed = { ...report, asset_sha256: bytesDigest(dark as Buffer) };
  await assert.rejects(deliver(dark as Buffer, { style_review: claimed }), /实际像素不一致/);
  await assert.rejects(deliver(white as Buffer, {}));
  await assert.rejects(deliver(white as Buffer, { style_review: report }, null), /店铺风格/);
});
