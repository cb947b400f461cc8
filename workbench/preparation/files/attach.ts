import type { JobView } from '../../../contract/jobs.ts';
import { changed } from '../changes.ts';
import { viewProduct } from '../view.ts';
import { assertEditVersions, type Services, type Work } from '../work.ts';
import { addFile } from './add-file.ts';
import { bindPhoto } from './bind-photo.ts';

/**
 * Adds files that the seller has chosen. When one of them is refused, those before it stay. With a `target`, the only
 * file is a photo for that place in the image plan.
 */
export async function attachFiles(work: Work, services: Services, files: string[]): Promise<JobView> {
  assertEditVersions(work);
  const { job, draft, body } = work;
  if (body.target !== undefined) return bindPhoto(work, services, files);
  let hasNews = false;
  try {
    for (const file of files) hasNews = (await addFile(work, services, file)).hasNews || hasNews;
  } finally {
    if (hasNews) await changed(work, draft);
  }
  return viewProduct(services, job, draft);
}
