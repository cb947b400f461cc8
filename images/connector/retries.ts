import { insideFolder, readIfPresent, replaceFile } from '../../platform/files.ts';
import { fileName, ORIGINALS } from './image-files.ts';
import type { ConnectorSlot, MadeSlot } from './plan-record.ts';
import { type Connector, checkExecutionPreconditions } from './surroundings.ts';

/** In the output directory: the images that were made again, each with its check. */
const ARCHIVE = 'retries';
const WRONG_PRODUCT = '商品主体与产品锚点不一致';

/** Puts failed images aside, with what was wrong with them, and has them made again. */
export async function prepareRetries(id: string, failed: MadeSlot[], connector: Connector): Promise<void> {
  const { plans } = connector;
  const plan = plans.read(id);
  const { request } = await checkExecutionPreconditions(connector, plan);
  for (const slot of failed) await archive(slot, request.output_directory);
  await plans.change(id, ({ slots }) => ({
    slots: slots.map(slot => (failed.some(({ id }) => id === slot.id) ? withoutImage(slot) : slot)),
    // It was about the earlier images.
    set_qa: undefined,
  }));
}

function withoutImage(slot: ConnectorSlot): ConnectorSlot {
  const { settled, settled_history = [] } = slot;
  const issues = slot.review?.checks.issues ?? [];
  return {
    ...slot,
    state: 'queued',
    production: { method: 'provider_full_edit' },
    retry_issues: issues.length > 0 ? [...issues] : [WRONG_PRODUCT],
    quality_retries: (slot.quality_retries ?? 0) + 1,
    ...{ asset: undefined, review: undefined, fits_set: undefined, attempt: undefined, error: undefined },
    replacement: undefined,
    // What was said of earlier calls isn't about the next one.
    ...(settled && { settled: undefined, settled_history: [...settled_history, settled] }),
  };
}

/** All of them were paid. The seller may still want to see one. */
async function archive(slot: MadeSlot, output_directory: string): Promise<void> {
  const { asset, review, attempt, quality_retries = 0 } = slot;
  const folder = `${ARCHIVE}/${fileName(slot.id)}-${quality_retries}`;
  await keepPictures(slot, output_directory, folder);
  const record = JSON.stringify({ asset, review, attempt }, null, 2);
  await replaceFile(insideFolder(output_directory, folder, 'review.json'), record);
}

/** Copies an image into a folder of the output directory, together with the picture that the service gave for it. */
export async function keepPictures(
  { id, asset }: MadeSlot,
  output_directory: string,
  folder: string,
): Promise<void> {
  const copies = { 'image.png': asset.path, 'original.png': `${ORIGINALS}/${fileName(id)}.png` };
  for (const [file, path] of Object.entries(copies)) {
    // Somebody may have tidied up. The engine has each paid picture as well.
    const picture = await readIfPresent(insideFolder(output_directory, path));
    if (picture) await replaceFile(insideFolder(output_directory, folder, file), picture);
  }
}
