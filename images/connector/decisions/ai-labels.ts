/*
 * Draws a mark on SKU images that a service has made by tasks, then lets the plan be checked
 * again. Marking and checking are two calls: the first leaves the plan paused with the marked
 * pictures, the second accepts it only when each SKU image has its mark. Pictures are compared
 * with the digests in the plan before anything is written. New files go into a folder of their
 * own, and the plan points to them only after all of them are drawn.
 */
import type { PayloadOf } from '../../../contract/commands/index.ts';
import type { AuxiliaryLabel, LabelRect } from '../../../contract/images/decisions.ts';
import type { ImageAsset } from '../../../contract/images/making.ts';
import { asList, isRecord } from '../../../contract/payload.ts';
import { bytesDigest, currentDigest, readUnchanged } from '../../../platform/digest.ts';
import { insideFolder, replaceFile } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import { AI_LABEL, labelRect, overlapsProviderLabel, renderAiLabel } from '../../local/ai-label.ts';
import type { Connector } from '../connector-options.ts';
import { fileName, ORIGINALS } from '../image-files.ts';
import { requireInputs } from '../incomplete-plan.ts';
import type { ConnectorPlan, MadeSlot } from '../plan-fields.ts';
import { keepPictures } from '../put-failed-aside.ts';
import { checkExecutionPreconditions } from '../unchanged-since-order.ts';

export type LabelWish = PayloadOf<'sop.image_auxiliary_label'>;

/** In the output directory: the images with a mark, and what each of them was before. */
const MARKED = 'connector-ai-labels';
const SOURCE = 'local_auxiliary_label';
const TRANSFORM = '；已在本机写入AI生成标识';
const MARKED_NOW = '本地辅助AI标识已生成，需重新执行原有图文复核';

/** An image of a SKU that a service has made by a task, and where it gets its mark. */
interface Marking {
  /**
   * The task id is required here because it goes into the record of the mark.
   */
  slot: MadeSlot & { task_id: string };
  rect: Required<LabelRect>;
}

/**
 * Marks SKU images as made with AI. All of them are looked at before the first one is drawn, and the plan gets them in one step,
 * so it has either all marks or none. No service is asked.
 */
export async function writeAuxiliaryLabels(
  { plan_id, items }: LabelWish,
  connector: Connector,
): Promise<ConnectorPlan> {
  const { plans, draw } = connector;
  const plan = requireMarkable(plans.read(plan_id));
  const { request } = await checkExecutionPreconditions(connector, plan);
  const { output_directory } = request;
  const wishes = asList(items).filter(isRecord);
  const ids = new Set(wishes.map(({ slot_id }) => slot_id));
  // Comparing with the raw list catches two cases at once: the same slot twice gives 1 id for 2
  // items, and so does one good item next to one that isn't a record. An empty list fails on its
  // own.
  if (ids.size === 0 || ids.size < asList(items).length) throw refuse('辅助标识槽位参数无效', 400);
  const markings: Marking[] = [];
  for (const wish of wishes) markings.push(await readMarking(wish, plan, output_directory));

  const marked = new Map<string, ImageAsset>();
  // When one drawing fails, the error leaves before the plan is changed. Files that were written
  // by then stay in their folders, and no slot refers to them.
  for (const marking of markings) marked.set(marking.slot.id, await mark(marking, output_directory, draw));
  // The earlier verdicts were about other pictures, so the one on the set and those on the marked
  // images are dropped. Slots without a new mark keep their review and state.
  return plans.change(plan.id, ({ slots }) => ({
    state: 'paused',
    error: MARKED_NOW,
    set_qa: undefined,
    slots: slots.map(slot => {
      const asset = marked.get(slot.id);
      return asset ? { ...slot, asset, review: undefined, state: 'downloaded' } : slot;
    }),
  }));
}

/** Lets the marked images be checked. Nothing else is made or paid for because of that. */
export async function beginLabelReview(plan_id: string, connector: Connector): Promise<void> {
  const { plans } = connector;
  const plan = requireMarkable(plans.read(plan_id));
  const { request } = await checkExecutionPreconditions(connector, plan);
  requireInputs(plan, request.input);
  if (!plan.slots.every(({ asset }) => asset)) throw refuse('还有图片没有做好，请先继续做图');
  // Other kinds of images need no mark, but one unmarked SKU image holds back the whole plan.
  if (!plan.slots.every(({ kind, asset }) => kind !== 'sku' || asset?.auxiliary_label))
    throw refuse('请先为全部SKU交付图写入本地辅助标识');
  // Only stores that work may begin; no check is sent from here. An old wish for a pause has to
  // go, because `isStopping` would otherwise stop the plan at once.
  await plans.change(plan.id, ({ slots }) => ({
    state: 'working',
    error: undefined,
    pause_requested: undefined,
    slots: slots.map(slot => ({ ...slot, fits_set: true })),
  }));
}

function requireMarkable(plan: ConnectorPlan): ConnectorPlan {
  if (plan.v2) throw refuse('这套图片不需要另外写入AI标识');
  // What was accepted is bound to its pictures, so either sign of it, the state or a receipt,
  // closes the plan to marks.
  if (plan.state === 'accepted' || plan.receipt) throw refuse('图片计划已验收，不能修改');
  return plan;
}

async function readMarking(
  { slot_id, expected_sha256, rect }: Record<string, unknown>,
  { slots }: ConnectorPlan,
  output_directory: string,
): Promise<Marking> {
  // The type predicate promises more than the comparison of ids proves. Kind, picture and task are
  // checked right after it, and the slot mustn't be used before that.
  const slot = slots.find((slot): slot is Marking['slot'] => slot.id === slot_id);
  if (slot?.kind !== 'sku' || !slot.asset || !slot.task_id)
    throw refuse('只有图片服务按任务制作的SKU图可以写入辅助标识');
  const { asset, provider_label_position } = slot;
  // Goes before the comparison of digests: marking changes the digest, so a repeated wish would
  // otherwise be told that the picture has changed.
  if (asset.auxiliary_label) throw refuse('该SKU图已存在本地辅助标识，禁止重复覆盖');
  // Binds the wish to the picture that the seller saw. The next check compares the plan with the
  // file on disk, which is another matter.
  if (expected_sha256 !== asset.sha256) throw refuse('SKU图有变化，请核对现在的图片后再写入标识');
  const digestOf = (path: string) => currentDigest(insideFolder(output_directory, path));
  if ((await digestOf(asset.path)) !== asset.sha256) throw refuse('SKU交付图文件已变化');
  const original = await digestOf(`${ORIGINALS}/${fileName(slot.id)}.png`);
  // The first half is needed because a missing original and a missing digest in the plan would
  // count as equal.
  if (!original || original !== asset.original_sha256) throw refuse('服务商原图已变化，停止本地处理');
  const place = labelRect(rect, asset);
  if (overlapsProviderLabel(place, asset, provider_label_position))
    throw refuse('辅助标识不能遮住图片服务自己的标识，请换一个位置', 400);
  return { slot, rect: place };
}

/** Draws the mark, and keeps the image as it was. */
async function mark(
  { slot, rect }: Marking,
  output_directory: string,
  draw: Connector['draw'],
): Promise<ImageAsset> {
  const { id: slot_id, task_id, asset } = slot;
  const { sha256: base_sha256, original_sha256 = '', transform = '', path } = asset;
  // Read and compared once more, since the marks of other images may have been drawn since the
  // first look.
  const bytes = await readUnchanged(insideFolder(output_directory, path), base_sha256);
  if (!bytes) throw refuse('SKU交付图文件已变化');
  const image = await renderAiLabel(draw, bytes, asset, rect);
  const output_sha256 = bytesDigest(image);
  // The start of the digest keeps marks on different pictures of one slot apart, while another try
  // on the same picture uses the same folder again.
  const folder = `${MARKED}/${fileName(slot_id)}-${base_sha256.slice(0, 12)}`;
  const at = new Date().toISOString();
  const { text, colors } = AI_LABEL;
  // Done before the new files are written, so that the earlier pictures are kept even when drawing
  // stops halfway.
  await keepPictures(slot, output_directory, folder);
  const record = {
    slot_id,
    task_id,
    old_asset: asset,
    output_sha256,
    rect,
    text,
    colors,
    source: SOURCE,
    at,
  };
  await replaceFile(insideFolder(output_directory, folder, 'label.json'), JSON.stringify(record, null, 2));
  // The image keeps its own file until the plan knows the new one.
  const marked = `${folder}/marked.png`;
  await replaceFile(insideFolder(output_directory, marked), image);
  const auxiliary_label: AuxiliaryLabel = {
    text,
    source: SOURCE,
    base_sha256,
    provider_original_sha256: original_sha256,
    provider_task_id: task_id,
    rect,
    colors,
    at,
  };
  // Everything not named here stays, such as the digest of the service's original. The note is
  // appended to a text; a missing one counts as empty, and a value of another type is left alone.
  return {
    ...asset,
    path: marked,
    sha256: output_sha256,
    auxiliary_label,
    transform: typeof transform === 'string' ? transform + TRANSFORM : transform,
  };
}
