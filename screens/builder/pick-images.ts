import type { PickedImages } from '../../contract/drafts.ts';
import { invokeInBackground } from '../kit/command.ts';
import { NO_LIMIT } from '../kit/time-limit.ts';
import type { DraftEditor } from './draft-editor/index.ts';

type Changed = Pick<DraftEditor, 'runBuilderAction' | 'acceptBuilderItem'>;

/** Puts images of the seller's computer into the open draft, or into one of its SKUs. */
export async function pickImages(
  { runBuilderAction, acceptBuilderItem }: Changed,
  images: Pick<PickedImages, 'category' | 'sku_id'>,
): Promise<void> {
  await runBuilderAction(async ({ id, revision }) => {
    const changed = await invokeInBackground('builder.pick_images', { id, revision, ...images }, NO_LIMIT);
    if (changed) acceptBuilderItem(changed);
  });
}

/** Puts the images of a folder into the open draft, in place of all that it has. */
export async function pickFolder({
  runBuilderAction,
  acceptBuilderItem,
  forgetLeftOut,
}: Changed & Pick<DraftEditor, 'forgetLeftOut'>): Promise<void> {
  await runBuilderAction(async ({ id }) => {
    const changed = await invokeInBackground('builder.pick_folder', { id }, NO_LIMIT);
    if (!changed) return;
    forgetLeftOut();
    acceptBuilderItem(changed);
  });
}
