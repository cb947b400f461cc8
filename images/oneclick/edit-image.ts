/*
 * Changes one finished image by the seller's instruction, in two steps. `checkEdit` refuses what
 * can't be done and gives the wish an id that is derived from its content. `editImage` orders the
 * change under that id, adds the result as a new version and saves the set, whether it worked or
 * not. While the outcome of a request is open, the wish stays in the set as `pending_local_edit`,
 * so that it can be taken up again.
 */
import { join } from 'node:path';
import { isFilled, isRecord } from '../../contract/payload.ts';
import { canonicalDigest, currentDigest } from '../../platform/digest.ts';
import type { Engine } from './engine.ts';
import { fail } from './failure.ts';
import { primaryPhoto } from './main-photo.ts';
import { addVersion, readImage } from './make-images.ts';
import { orderImage } from './paid-calls.ts';
import { editPrompt } from './prompts.ts';
import type { EditWish, PendingEdit, SetRecord, SlotRecord } from './set-record.ts';
import { isUsable } from './set-view.ts';

/** What the seller wants changed. Nothing is noted or sent before it is clear. */
export async function checkEdit(
  set: SetRecord,
  slot: SlotRecord,
  { instruction, region }: Record<string, unknown>,
  { root, forbiddenIn }: Engine,
): Promise<PendingEdit> {
  if (!isUsable(slot)) throw fail('这张图片还没有做好，不能修改');
  if (!isFilled(instruction)) throw fail('局部修改说明不能为空');
  // Without a region the wish is for the whole image. A null is not the same: it goes to `partOf`
  // and is refused.
  const wish: EditWish = {
    instruction: instruction.trim(),
    ...(region !== undefined && { region: partOf(region) }),
  };
  // The digest goes into the request and its id, so the file has to be the one that the set knows.
  if ((await currentDigest(join(root, slot.image_path))) !== slot.sha256) throw fail('当前图片指纹已变化');
  // `forbiddenIn` expects the texts of an image, so the instruction takes the place of a title.
  const copy = { id: slot.id, title: wish.instruction, subtitle: '局部修改', labels: [] };
  const forbidden = forbiddenIn(copy, set.input);
  if (forbidden) throw fail(forbidden, 'COPY_INVALID');
  const { region: place = null } = wish;
  // The same wish for the same image gives the same id. Another current image, region or
  // instruction gives a new one.
  const digest = canonicalDigest({ current: slot.sha256, region: place, instruction: wish.instruction });
  const request_id = `${slot.id}-local-edit-${digest}`;
  return { ...wish, request_id, slot_id: slot.id, at: new Date().toISOString() };
}

function partOf(region: unknown): NonNullable<EditWish['region']> {
  const { x, y, width, height } = isRecord(region) ? region : {};
  const [left, top, across, down] = [x, y, width, height].map(value =>
    typeof value === 'number' && Number.isFinite(value) ? value : undefined,
  );
  if (left === undefined || top === undefined || across === undefined || down === undefined)
    throw fail('局部区域格式无效');
  // The numbers are shares of the width and height: x 0.9 with width 0.2 ends at 1.1 and is
  // refused.
  const isInside = left >= 0 && top >= 0 && across > 0 && down > 0 && left + across <= 1 && top + down <= 1;
  if (!isInside) throw fail('局部区域必须是0到1之间的归一化坐标');
  return { x: left, y: top, width: across, height: down };
}

/** Changes a finished image as the seller wants it. One that was cut off is finished from its answer, and paid once. */
export async function editImage(set: SetRecord, edit: PendingEdit, engine: Engine): Promise<void> {
  const slot = set.slots.find(({ id }) => id === edit.slot_id);
  if (!slot) throw fail('找不到这张图片');
  const { request_id } = edit;
  // This happens when the seller goes back to the earlier version and asks for the same change
  // again. The result is there, so nothing is ordered.
  const made = slot.versions.find(version => version.request_id === request_id);
  if (made) {
    addVersion(slot, made);
    return engine.sets.save(set);
  }
  // This comes before the wish is noted, so a photo that fails here leaves no pending edit behind.
  const photo = await primaryPhoto(set.input, engine.root);
  set.pending_local_edit = edit;
  engine.making.add(slot);
  try {
    const { image, cost_cny } = await orderImage(engine, set, {
      key: request_id,
      label: `第${slot.order}张图片局部修改`,
      payload: {
        model: 'flash',
        prompt: editPrompt(edit),
        references: [
          { path: photo.path, sha256: photo.sha256 },
          { path: slot.image_path, sha256: slot.sha256 },
        ],
      },
      read: readImage,
      isAlone: true,
    });
    // Counted up only once the image is there: s01 at generation 1 gets the version s01-2-edit.
    slot.generation += 1;
    const version_id = `${slot.id}-${slot.generation}-edit`;
    addVersion(slot, { version_id, image_path: image.path, sha256: image.sha256, cost_cny, request_id });
    Object.assign(slot, { state: 'completed', selected: true, review_warning: '' });
    set.pending_local_edit = undefined;
  } catch (error) {
    // What was never sent or was refused has cost nothing, and the image is as it was.
    const { state } = set.attempts.findLast(({ key }) => key === request_id) ?? {};
    // The last attempt with this key decides. Without any attempt the state is undefined, and the
    // wish is dropped too.
    if (state !== 'submitting' && state !== 'unknown') set.pending_local_edit = undefined;
    throw error;
  } finally {
    // Taken out before saving, so the slot doesn't stay marked when the save fails.
    engine.making.delete(slot);
    await engine.sets.save(set);
  }
}
