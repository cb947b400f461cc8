import { basename } from 'node:path';
import type { ProductWithFiles } from '../../../contract/products/listing-jobs.ts';
import type { FaultyFile } from '../../../contract/products/photo-fault.ts';
import { UnusableFile } from '../../../platform/photo.ts';
import { changed } from '../changes.ts';
import { viewProduct } from '../product-view.ts';
import { assertEditVersions, type Services, type Work } from '../work.ts';
import { keepFile, readFile } from './add-file.ts';
import { bindPhoto } from './photo-into-image-plan.ts';

/**
 * Adds files that the seller has chosen. Those that can't be used are named, and the others are added. With a `target`,
 * the only file is a photo for that place in the image plan.
 */
export async function attachFiles(
  work: Work,
  services: Services,
  files: string[],
): Promise<ProductWithFiles> {
  assertEditVersions(work);
  const { job, draft, body } = work;
  if (body.target !== undefined) return { ...(await bindPhoto(work, services, files)), not_added: [] };
  const not_added: FaultyFile[] = [];
  const outcomes = new Set<string>();
  try {
    // One after the other, because a decoded photo needs much memory.
    for (const path of files) {
      const file = await readFile(path, job.preparation).catch((error: unknown) => {
        if (!(error instanceof UnusableFile)) throw error;
        not_added.push({ name: basename(path), fault: error.fault });
      });
      if (file) outcomes.add((await keepFile(work, services, file)).outcome);
    }
  } finally {
    if (outcomes.has('added')) await changed(work, draft);
    else if (outcomes.has('restored')) await work.persist();
  }
  return { ...(await viewProduct(services, job, draft)), not_added };
}
