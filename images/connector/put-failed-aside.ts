import { insideFolder, readIfPresent, replaceFile } from '../../platform/files.ts';
import type { Connector } from './connector-options.ts';
import { fileName, ORIGINALS } from './image-files.ts';
import { changePictures, faultsOf, isPart, paintedUntilNow } from './image-state.ts';
import type { ConnectorSlot, MadeSlot } from './plan-fields.ts';
import { checkExecutionPreconditions } from './unchanged-since-order.ts';

/** In the output directory: the images that were made again, each with its check. */
const ARCHIVE = 'retries';

/** Puts failed images aside, with what was wrong with them, and has them made again. */
export async function prepareRetries(id: string, failed: MadeSlot[], connector: Connector): Promise<void> {
  const { plans } = connector;
  const plan = plans.read(id);
  const { request } = await checkExecutionPreconditions(connector, plan);
  for (const slot of failed) await archive(slot, request.output_directory);
  const isFailed = (slot: ConnectorSlot) => failed.some(({ id }) => id === slot.id);
  await plans.change(id, ({ slots }) => ({
    slots: changePictures(slots, slot => (isFailed(slot) ? withoutImage(slot) : undefined)),
    // It was about the earlier images.
    set_qa: undefined,
  }));
}

function withoutImage(slot: ConnectorSlot): ConnectorSlot {
  const { settled, settled_history = [] } = slot;
  return {
    ...slot,
    state: 'queued',
    production: { method: 'provider_full_edit' },
    retry_issues: faultsOf(slot),
    quality_retries: (slot.quality_retries ?? 0) + 1,
    asset: undefined,
    review: undefined,
    fits_set: undefined,
    attempt: undefined,
    error: undefined,
    replacement: undefined,
    ...(isPart(slot) && { made_before: paintedUntilNow(slot as MadeSlot) }),
    // What was said of earlier calls isn't about the next one.
    ...(settled && { settled: undefined, settled_history: [...settled_history, settled] }),
  };
}

/** All of them were paid. The seller may still want to see one. */
export async function archive(
  slot: MadeSlot,
  output_directory: string,
  name: string | number = slot.quality_retries ?? 0,
): Promise<void> {
  const { asset, review, attempt } = slot;
  const folder = `${ARCHIVE}/${fileName(slot.id)}-${name}`;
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
