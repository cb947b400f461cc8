/*
 * Shows whether large photos slow down the saving of a product. Two products live in the same
 * service, one with photos and one without, and each gets a function that saves it once and
 * returns the time. The median ratio of the two is the figure. The instruction benchmark uses the
 * same photos.
 */
import { mkdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JobView } from '../contract/products/listing-jobs.ts';
import { startService } from '../host/sop-api/test-service.ts';
import { testRoot } from '../sidecar/test-process.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { medianRatio } from './median-ratio.ts';

const SAVES = 201;
const FILES = 30;
const FILE_BYTES = 20 * 1024 * 1024;

/** The time to save a change of a product with 30 photos of 20 MB ÷ the same for a product without photos. */
export async function attachmentsFigure(): Promise<number> {
  const root = testRoot();
  const { route, service, end } = await startService(root);

  async function saver(external_request_id: string, files: string[]): Promise<() => Promise<number>> {
    const created = await route('POST', 'preparation-jobs', { name: '马克杯', external_request_id });
    const { id } = created;
    // The product without photos is attached to as well, with an empty list, so both have the same
    // history.
    let product = await service.attach(id, shown(created), files);
    let saves = 0;
    return async () => {
      saves += 1;
      const title = `马克杯 ${saves}`;
      const began = performance.now();
      // Each answer replaces the product, because the next save has to send the latest revisions
      // and form. The new title makes every save a real change.
      product = await route('POST', `preparation-jobs/${id}/save`, {
        ...shown(product),
        form: { ...product.form, title },
      });
      return performance.now() - began;
    };
  }
  const withFiles = await saver('with-files', await largePhotos(join(root, 'chosen')));
  const ratio = await medianRatio(SAVES, withFiles, await saver('without-files', []));
  await end();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  return ratio;
}

function shown({ revision, preparation }: JobView) {
  return { revision, preparation_revision: preparation?.revision };
}

/** 30 photos of 20 MB. */
export function largePhotos(folder: string): Promise<string[]> {
  // The parent folder must exist and this one must not, since mkdir is not recursive here.
  mkdirSync(folder);
  return Promise.all(
    Array.from({ length: FILES }, async (_, shade) => {
      // Each file gets its own shade, so no two have the same content. Truncating then extends
      // each to 20 MB, 600 MB in all, without holding that much in memory.
      const file = join(folder, `${shade}.png`);
      const { data } = await testPhoto(file, { shade });
      writeFileSync(file, data, 'base64');
      // What follows a picture in its file changes nothing.
      truncateSync(file, FILE_BYTES);
      return file;
    }),
  );
}
