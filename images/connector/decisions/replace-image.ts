/*
 * Exchanges one finished detail image for a PNG from the project folder and notes the decision in
 * the plan. The wish is checked first, then the plan, the files of all its images and at last the
 * new picture, and only then is anything written. The picture is stored before the plan is
 * changed, so the plan doesn't name a file that isn't there yet. The result tells the caller
 * whether checks have to follow.
 */
import { randomUUID } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { extname, resolve } from 'node:path';
import type { PayloadOf } from '../../../contract/commands/index.ts';
import { isDrawnHere } from '../../../contract/images/costs.ts';
import type { ImageReplacement } from '../../../contract/images/decisions.ts';
import { IMAGE_FORMATS, imageFormat } from '../../../contract/images/formats.ts';
import type { ImageAsset } from '../../../contract/images/making.ts';
import { LARGEST_IMAGE, LARGEST_IMAGE_MB } from '../../../contract/limits.ts';
import { isFilled } from '../../../contract/payload.ts';
import { currentDigest, isDigest, readUnchanged, writtenDigest } from '../../../platform/digest.ts';
import { insideFolder, partBelow, replaceFile } from '../../../platform/files.ts';
import { nativeImage } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';
import { isAnimated } from '../../local/animated-photo.ts';
import type { Connector } from '../connector-options.ts';
import { requireProducer } from '../create-plan.ts';
import { fileName } from '../image-files.ts';
import { isUnanswered } from '../image-state.ts';
import { validateFrozenPlan } from '../incomplete-plan.ts';
import type { ConnectorPlan, ConnectorSlot, MadeSlot, StoredReplacement } from '../plan-fields.ts';
import { numberOf } from '../problem-texts.ts';
import { hasOpenEnds } from '../recover-plan.ts';
import { checkExecutionPreconditions, requireShown } from '../unchanged-since-order.ts';

type Wish = PayloadOf<'sop.image_run'>;

/** In the output directory: the images that were made elsewhere. */
const FOLDER = 'connector-local-revisions';
const SOURCE = 'user-local-replacement';
/** Only whole sets of this size. */
const NUMBER_OF_IMAGES = 19;
const ID = /^[\w-]{1,100}$/;
/**
 * These keys drive the validation, the trimming and the comparison in isSame, so a text added here
 * takes part in all three. One without an entry in LONGEST has no limit.
 */
const TEXTS = ['copy', 'scene', 'evidence', 'ai_label_evidence'] as const;
/** In characters. */
const LONGEST: Partial<Record<(typeof TEXTS)[number], number>> = { copy: 1000, scene: 2000 };

/**
 * Puts a detail image that was made elsewhere in the place of a finished one. Returns whether it has to be checked now: the same
 * decision is carried out only once. Nothing changes when the picture can't be used.
 */
export async function replaceImage(wish: Wish, connector: Connector): Promise<boolean> {
  const { plans, root, isClosing } = connector;
  const plan = plans.read(wish.plan_id);
  const replacement = readReplacement(wish);
  const known = plan.local_replacements?.find(({ decision_id }) => decision_id === replacement.decision_id);
  // This comes before requireShown because carrying out a decision renews the approval_digest, and
  // a repeated wish may still hold the former one.
  if (known) {
    if (!isSame(known, replacement)) throw refuse('本地替换授权ID已用于其他内容');
    return false;
  }
  requireShown(wish, plan);
  if (plan.state === 'accepted') return false;
  if (isClosing()) throw refuse('软件正在退出或更新，没有替换图片');
  const { request } = await checkExecutionPreconditions(connector, plan);
  requireProducer(request, plan.producer);
  validateFrozenPlan(plan, request.input);
  const slot = replaceableSlot(plan, replacement);
  // The cast holds because replaceableSlot has just made sure that every slot has an asset. All
  // files are compared, not only the one to be replaced, since the set is checked as a whole
  // afterwards.
  for (const { asset, ...other } of plan.slots as MadeSlot[]) {
    const file = insideFolder(request.output_directory, asset.path);
    if ((await currentDigest(file, connector.known)) !== asset.sha256)
      throw refuse(`第 ${numberOf(other, plan.slots)} 张图片的文件已被改动或删除，没有替换图片`);
  }
  // A decision made while looking at an earlier picture must not replace a later one.
  if (slot.asset.sha256 !== replacement.expected_old_sha256) throw refuse('本地替换目标原图哈希已变化');

  const { bytes, source_path } = await readPicture(root, replacement, slot);
  // A random part in the name gives each replacement its own file. The old picture is not
  // overwritten, and old_slot can still point to it.
  const path = `${FOLDER}/${fileName(slot.id)}-${randomUUID()}.png`;
  await replaceFile(insideFolder(request.output_directory, path), bytes);
  const { expected_old_sha256: old_sha256, ...decision } = replacement;
  const at = new Date().toISOString();
  // The source_path here overrides the given one: it is the real place below the project folder.
  // The whole former slot is kept, with the request details that withPicture clears.
  const record: StoredReplacement = {
    ...decision,
    source_path,
    old_sha256,
    old_slot: slot,
    status: 'reviewing',
    at,
  };
  await plans.change(plan.id, current => {
    const { slots, local_replacements = [] } = current;
    // The former set check covered the old picture, so it is dropped together with any error or
    // requested pause.
    const changed: ConnectorPlan = {
      ...current,
      state: 'working',
      error: undefined,
      pause_requested: undefined,
      set_qa: undefined,
      // Whatever their checks say, nobody has agreed to pay for other pictures.
      slots: slots.map(one => ({
        ...(one.id === slot.id ? withPicture(slot, path, replacement) : one),
        fits_set: true,
      })),
      local_replacements: [...local_replacements, record],
    };
    // The plan that was approved has changed, so it gets a new digest. Later wishes have to bring
    // this one.
    return { ...changed, approval_digest: writtenDigest(changed) };
  });
  return true;
}

/**
 * What remains in others is any further option of a run. One that is set would mix a replacement
 * with other work, so it is refused.
 */
function readReplacement({ plan_id: _id, approval_digest: _digest, local_replacement, ...others }: Wish) {
  if (Object.values(others).some(value => value !== undefined))
    throw refuse('替换图片时不能同时重做其他图片', 400);
  // A missing replacement becomes an empty object and ends in the refusal below instead of a
  // TypeError.
  const given = (local_replacement ?? {}) as ImageReplacement;
  const { decision_id, slot_id, expected_old_sha256, new_sha256, source_path } = given;
  const isKnown =
    ID.test(String(decision_id)) &&
    isFilled(slot_id) &&
    isFilled(source_path) &&
    [expected_old_sha256, new_sha256].every(isDigest);
  if (!isKnown) throw refuse('本地替换的编号、文件或哈希无效', 400);
  // Length counts without the spaces around a text: a copy of 1000 characters and a trailing space
  // passes, one of 1001 doesn't.
  if (!TEXTS.every(key => isFilled(given[key]) && given[key].trim().length <= (LONGEST[key] ?? Infinity)))
    throw refuse('本地替换缺少图片文字、画面说明、替换依据或AI标识说明，或者内容过长', 400);
  // The trimmed texts are what is stored and compared, so a repetition with other spaces around
  // them is still the same decision.
  const texts = Object.fromEntries(TEXTS.map(key => [key, given[key].trim()])) as Pick<
    ImageReplacement,
    (typeof TEXTS)[number]
  >;
  return { decision_id, slot_id, expected_old_sha256, new_sha256, source_path, ...texts };
}

/**
 * The source_path is left out: the same picture, known by its hash, may be named by another path.
 */
function isSame(known: StoredReplacement, wish: ImageReplacement): boolean {
  return (
    known.old_sha256 === wish.expected_old_sha256 &&
    (['slot_id', 'new_sha256', ...TEXTS] as const).every(key => known[key] === wish[key])
  );
}

function replaceableSlot(plan: ConnectorPlan, { slot_id }: ImageReplacement): MadeSlot {
  const { state, slots, receipt, local_replacements } = plan;
  if (hasOpenEnds(plan)) throw refuse('本地替换审核中断，需人工核对后才能继续');
  if (receipt) throw refuse('图片正在交付给商品，不能再替换');
  const last = local_replacements?.at(-1);
  // One that has failed its check can give way to a better one.
  const hasFailed = last?.slot_id === slot_id && last.status !== 'completed';
  // Only the last replacement counts, and only for its own slot. After a failed check the plan is
  // paused, yet another picture for that same image is let through, while one for a different
  // image has to wait.
  if (state !== 'ready' && !hasFailed) throw refuse('图片还没有全部通过检查，不能替换');
  const slot = slots.find((slot): slot is MadeSlot => slot.id === slot_id);
  // The product would refuse it: what a template draws has to be exactly that.
  if (slot?.kind === 'detail' && isDrawnHere(slot.production))
    throw refuse('这张详情图是用模板绘制的，不能替换');
  // The caller relies on this when it treats every slot as one with an asset.
  const isWhole = slots.every(slot => slot.asset && !isUnanswered(slot));
  if (slots.length !== NUMBER_OF_IMAGES || !isWhole)
    throw refuse(`本地替换要求${NUMBER_OF_IMAGES}张已有成果且不存在未知结果`);
  // An unknown slot_id ends here too, as slot is undefined then.
  if (slot?.kind !== 'detail') throw refuse('本地替换目标必须是已有详情槽');
  return slot;
}

/** The picture of a replacement, and its place below the project folder. */
async function readPicture(
  root: string,
  { source_path, new_sha256 }: ImageReplacement,
  { width, height }: ConnectorSlot,
): Promise<{ bytes: Buffer; source_path: string }> {
  const path = resolve(root, source_path);
  // Another ending gives false and a missing file an empty string, so both meet the same refusal.
  const file = extname(path).toLowerCase() === '.png' && (await realpath(path).catch(() => ''));
  if (!file) throw refuse('本地替换文件必须是项目根目录内的PNG');
  // The root is resolved as well. If the project folder were itself reached through a link, its
  // real files would otherwise seem to lie outside.
  const place = partBelow(await realpath(root), file);
  if (!place) throw refuse('本地替换文件必须位于项目根目录内');
  const found = await stat(file);
  // The size is looked at first, so that a huge file isn't read into memory. The bytes read here
  // are the ones examined below and stored later; the source isn't opened again.
  const bytes = found.isFile() && found.size <= LARGEST_IMAGE && (await readUnchanged(file, new_sha256));
  if (!bytes) throw refuse(`本地替换文件超过${LARGEST_IMAGE_MB}MB，或者与登记的哈希不一致`);
  // The ending says nothing about the content, so the bytes themselves have to show a PNG.
  if (imageFormat(bytes) !== IMAGE_FORMATS.png || isAnimated(bytes))
    throw refuse('本地替换文件必须是静态的PNG图片');
  const picture = await nativeImage.decode(bytes);
  // The size has to match exactly, as nothing here scales or crops the picture.
  if (picture.width !== width || picture.height !== height) throw refuse('本地替换图片尺寸与目标槽不一致');
  return { bytes, source_path: place };
}

function withPicture(
  slot: MadeSlot,
  path: string,
  { copy, scene, ai_label_evidence, new_sha256: sha256 }: ImageReplacement,
): ConnectorSlot {
  const { kind, order, sku_ids, width, height } = slot.asset;
  const asset: ImageAsset = {
    kind,
    order,
    path,
    sha256,
    width,
    height,
    source: SOURCE,
    ...(sku_ids && { sku_ids }),
  };
  // The state says that the picture is there but not yet checked. Everything cleared belongs to
  // the old picture or its request and would otherwise be read as a fact about the new one.
  return {
    ...slot,
    state: 'downloaded',
    asset,
    replacement: { copy, scene, ai_label_evidence },
    review: undefined,
    attempt: undefined,
    http_status: undefined,
    error: undefined,
    provider_request_id: undefined,
    provider_diagnostic: undefined,
    task_id: undefined,
    provider_label_position: undefined,
  };
}
