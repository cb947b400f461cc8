import { mkdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JobView } from '../contract/jobs.ts';
import { startService } from '../host/sop-api/test-service.ts';
import { testRoot } from '../sidecar/test-process.ts';
import { medianRatio } from './median-ratio.ts';

const SAVES = 201;
const FILES = 30;
const FILE_BYTES = 20 * 1024 * 1024;

/** The time to save a change of a product with 30 unchanged files of 20 MB ÷ the same for a product without files. */
export async function attachmentsFigure(): Promise<number> {
  const root = testRoot();
  const { route, service, end } = await startService(root);

  async function saver(external_request_id: string, files: string[]): Promise<() => Promise<number>> {
    const created = await route('POST', 'preparation-jobs', { name: '马克杯', external_request_id });
    const { id } = created;
    let product = await service.attach(id, shown(created), files);
    let saves = 0;
    return async () => {
      saves += 1;
      const title = `马克杯 ${saves}`;
      const began = performance.now();
      product = await route('POST', `preparation-jobs/${id}/save`, {
        ...shown(product),
        form: { ...product.form, title },
      });
      return performance.now() - began;
    };
  }
  const withFiles = await saver('with-files', largeFiles(join(root, 'chosen')));
  const ratio = await medianRatio(SAVES, withFiles, await saver('without-files', []));
  await end();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  return ratio;
}

function shown({ revision, preparation }: JobView) {
  return { revision, preparation_revision: preparation?.revision };
}

function largeFiles(folder: string): string[] {
  mkdirSync(folder);
  return Array.from({ length: FILES }, (_, index) => {
    const file = join(folder, `${index}.pdf`);
    writeFileSync(file, String(index));
    truncateSync(file, FILE_BYTES);
    return file;
  });
}
