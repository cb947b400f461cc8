import { messageOf } from '../../platform/failure.ts';
import { checkImage } from './check-image.ts';
import { SIDE } from './config.ts';
import type { Engine } from './engine.ts';
import { fail, PAUSED } from './failure.ts';
import { primaryPhoto } from './main-photo.ts';
import { complete, orderImage, requireRunning, stop } from './paid-calls.ts';
import { planSet } from './plan-set.ts';
import type { InputPhoto } from './product-input.ts';
import { newImagePrompt, repairPrompt } from './prompts.ts';
import { STAGE_TEXTS, STAGES, type Stage } from './repair-stages.ts';
import { send } from './request-format.ts';
import type { Answer, Attempt, FileRef, ImagePayload, SetRecord, SlotRecord } from './set-record.ts';

/** So many images are made at the same time. */
const LANES = 3;
const STILL_WRONG = '修过两次，仍有问题：';

/** Makes all images that are open, or one as a sample. How it ends stands in the set. */
export async function runSet(set: SetRecord, isSample: boolean, engine: Engine): Promise<void> {
  try {
    if (!set.plan) await planSet(set, engine);
    if (set.copy_confirmed) await makeOpenImages(set, isSample, engine);
  } catch (error) {
    noteStop(set, error);
  }
  if (isSample && !set.error && set.slots.some(({ state }) => state === 'sample_completed'))
    Object.assign(set, { sample_done: true, paused: true });
}

/** A pause isn't an error. */
export function noteStop(set: SetRecord, error: unknown): void {
  const { code = 'failed' } = Object(error);
  if (code === PAUSED) set.paused = true;
  else stop(set, messageOf(error), String(code));
}

async function makeOpenImages(set: SetRecord, isSample: boolean, engine: Engine): Promise<void> {
  const isOpen = ({ state }: SlotRecord) =>
    !['completed', 'blocked'].includes(state) && !(isSample && state === 'sample_completed');
  const open = set.slots.filter(isOpen).toSorted((a, b) => rank(set, a) - rank(set, b));
  if (isSample && open.length === 0) throw fail('没有可以做小样的图片', 'IMAGE_SAMPLE_UNAVAILABLE');
  const waiting = (isSample ? open.slice(0, 1) : open).values();
  const lanes = Array.from({ length: LANES }, async () => {
    for (const slot of waiting) {
      if (set.paused || engine.isClosing()) return;
      engine.making.add(slot);
      await makeImage(set, slot, isSample, engine).catch(error => noteStop(set, error));
      engine.making.delete(slot);
    }
  });
  await Promise.all(lanes);
}

/**
 * An image that the service has refused, or whose repair costs more than is left, would stop the others each time. So those come
 * first that nobody has tried to make.
 */
function rank({ attempts }: SetRecord, { id, image_path }: SlotRecord): number {
  const last = attempts.findLast(({ key }) => key.startsWith(`${id}-`));
  return last?.state === 'rejected' || image_path ? 1 : 0;
}

async function makeImage(set: SetRecord, slot: SlotRecord, isSample: boolean, engine: Engine): Promise<void> {
  const photo = await primaryPhoto(set.input, engine.root);
  const { id, order, generation } = slot;
  const base = `${id}-${generation}`;
  const version = (stage: Stage) => `${base}-${stage}`;
  let issues = slot.last_qa_issues ?? [];
  let previous: FileRef | undefined;
  for (const stage of STAGES) {
    requireRunning(set, engine);
    const { image, cost_cny } = await orderImage(engine, set, {
      key: version(stage),
      label: `第${order}张图片${STAGE_TEXTS[stage]}`,
      payload: payloadFor(stage, { set, slot, photo, previous, issues }),
      read: readImage,
    });
    previous = { path: image.path, sha256: image.sha256 };
    addVersion(slot, { version_id: version(stage), image_path: image.path, sha256: image.sha256, cost_cny });
    if (isSample) {
      slot.state = 'sample_completed';
      return engine.sets.save(set);
    }
    slot.state = 'checking';
    await engine.sets.save(set);
    issues = await checkImage(set, slot, { photo, image: previous, stage, base }, engine);
    if (issues.length > 0) slot.last_qa_issues = issues;
    if (issues.length === 0) break;
  }
  slot.state = 'completed';
  slot.review_warning = issues.length > 0 ? STILL_WRONG + issues.join('；') : '';
  await engine.sets.save(set);
}

interface Step {
  set: SetRecord;
  slot: SlotRecord;
  photo: InputPhoto;
  /** The image of the stage before. */
  previous?: FileRef;
  issues: string[];
}

function payloadFor(stage: Stage, { set, slot, photo, previous, issues }: Step): ImagePayload {
  const references = [photo, previous].flatMap(file =>
    file ? [{ path: file.path, sha256: file.sha256 }] : [],
  );
  const prompt = previous ? repairPrompt(set, slot, issues) : newImagePrompt(set, slot, issues);
  return { model: stage === 'pro' ? 'pro' : 'flash', prompt, references };
}

export function readImage({ image, cost_cny }: Answer): {
  image: NonNullable<Answer['image']>;
  cost_cny?: number;
} {
  if (image?.width !== SIDE || image.height !== SIDE) throw fail(`图片不是${SIDE}×${SIDE}像素，没有采用`);
  return { image, cost_cny };
}

/** The version becomes the current one, also when it was there already. */
export function addVersion(slot: SlotRecord, version: SlotRecord['versions'][number]): void {
  const known = slot.versions.findIndex(({ version_id }) => version_id === version.version_id);
  if (known < 0) slot.versions.push(version);
  else slot.versions[known] = version;
  const { version_id, image_path, sha256 } = version;
  Object.assign(slot, { active_version_id: version_id, image_path, sha256 });
}

/**
 * The program has ended between the answer to a request and its image. The service keeps that only for a day. With it, the seller
 * can use what is paid, whatever becomes of the others.
 */
export async function takeUpImage(
  set: SetRecord,
  attempt: Attempt,
  isAtWork: () => boolean,
  engine: Engine,
): Promise<void> {
  const answer = await send(attempt, engine);
  const { key } = attempt;
  const slot = set.slots.find(({ id, generation }) => key.startsWith(`${id}-${generation}-`));
  const isSample = set.sample_requested && !set.sample_confirmed;
  // A run takes it up by itself.
  if (attempt.kind !== 'image' || !slot || isSample || isAtWork()) return;
  const { image, cost_cny } = readImage(answer);
  addVersion(slot, { version_id: key, image_path: image.path, sha256: image.sha256, cost_cny });
  slot.state = 'checking';
  await complete(attempt, answer, set, engine);
}
