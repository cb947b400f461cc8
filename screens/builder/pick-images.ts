import { message } from 'antd';
import type { PickedImages } from '../../contract/listings/drafts.ts';
import { ask, type Question } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { readPageState, writePageState } from '../kit/page-state.ts';
import { NO_LIMIT } from '../kit/time-limit.ts';
import type { DraftEditor } from './draft-editor/index.ts';

type Changed = Pick<DraftEditor, 'runBuilderAction' | 'acceptBuilderItem'>;

const REPLACE_ALL: Question = {
  title: '换成另一个文件夹的图片？',
  content: '现有的图片会全部替换，包括单独添加的和AI制作的。',
  okText: '选择文件夹',
  cancelText: '返回',
};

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

/**
 * Puts the images of a folder into the open draft, in place of all that it has. Asks the seller first, unless these are known to
 * come from a folder, too: the others may have cost money.
 */
export async function pickFolder({
  runBuilderAction,
  acceptBuilderItem,
  forgetLeftOut,
}: Changed & Pick<DraftEditor, 'forgetLeftOut'>): Promise<void> {
  await runBuilderAction(async ({ id, assets }) => {
    const key = `folder images ${id}`;
    const ofFolder = (readPageState(key) ?? []) as string[];
    if (assets.some(asset => !ofFolder.includes(asset.id)) && !(await ask(REPLACE_ALL))) return;
    const changed = await invokeInBackground('builder.pick_folder', { id }, NO_LIMIT);
    if (!changed) return;
    writePageState(
      key,
      changed.assets.map(asset => asset.id),
    );
    if (assets.length > 0) void message.success('原来的图片已换成这个文件夹里的');
    forgetLeftOut();
    acceptBuilderItem(changed);
  });
}
