import { join } from 'node:path';
import { isRecord } from '../../contract/payload.ts';
import { currentDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { config } from './config.ts';
import type { Engine } from './engine.ts';
import { fail, PAUSED } from './failure.ts';
import { type InputPhoto, type OneclickInput, primaryOf } from './input.ts';
import { askText, complete, orderImage, requireRunning, stop } from './paid-calls.ts';
import { planSet } from './plan-set.ts';
import { newImagePrompt, repairPrompt, rulesOf } from './prompts.ts';
import { parse, question, SIDE, send } from './provider.ts';
import { compareOcr, expectedLines } from './read-texts.ts';
import type { Answer, Attempt, FileRef, ImagePayload, SetRecord, SlotRecord } from './set-record.ts';

/** An image is made, repaired once, and at last repaired by the larger model. */
const STAGES = ['flash', 'repair', 'pro'] as const;
type Stage = (typeof STAGES)[number];
const STAGE_TEXTS: Record<Stage, string> = { flash: '', repair: '修图', pro: '正在增强修图' };

/** So many images are made at the same time. */
const LANES = 3;
const CHECK_TOKENS = 1200;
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
    issues = await check(set, slot, { photo, image: previous, stage, base }, engine);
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

interface CheckedImage {
  photo: InputPhoto;
  image: FileRef;
  stage: Stage;
  base: string;
}

/** What is wrong with an image: one question is about what it shows, the other about its texts. */
async function check(
  set: SetRecord,
  slot: SlotRecord,
  { photo, image, stage, base }: CheckedImage,
  engine: Engine,
): Promise<string[]> {
  const { input, plan } = set;
  const { id, order, scene, sku_ids, size_relation, usage_scene, usage_object, usage_status } = slot;
  const { appearance, relations } = input.image_intake;
  const about = {
    facts: input.facts,
    appearance,
    relations,
    applicable_rules: rulesOf(plan),
    slot: { id, scene, sku_ids, size_relation, usage_scene, usage_object, usage_status },
  };
  const seen = await askText(engine, set, {
    key: `${base}-qa-${stage}`,
    label: `第${order}张图片检查`,
    payload: question(config.qa_prompt, JSON.stringify(about), CHECK_TOKENS, [photo, image]),
    read: readReview,
  });
  const lines = await askText(engine, set, {
    key: `${base}-ocr-${stage}`,
    label: `第${order}张图片识字`,
    payload: question(
      config.ocr_prompt,
      `只识别这张图片中实际可见文字，返回JSON。图片槽位：${id}`,
      CHECK_TOKENS,
      [image],
    ),
    read: readLines,
  });
  const { missing, extra } = compareOcr(expectedLines(slot), lines);
  return [
    ...seen,
    ...missing.map(line => `识字缺句：${line}`),
    ...extra.map(line => `识字多出计划外文字：${line}`),
  ];
}

/** Small faults are repaired as well. */
function readReview(answer: Answer): string[] {
  const review = parse(answer);
  const { passed, hard_issues, minor_issues = [] } = isRecord(review) ? review : {};
  if (typeof passed !== 'boolean' || !isTexts(hard_issues) || !isTexts(minor_issues))
    throw fail('图片检查的结果格式无效');
  return [...hard_issues, ...minor_issues];
}

function readLines(answer: Answer): string[] {
  const read = parse(answer);
  const { lines } = isRecord(read) ? read : {};
  if (!isTexts(lines)) throw fail('识字结果格式无效，已保留本版本核对请求');
  return lines;
}

function isTexts(list: unknown): list is string[] {
  return Array.isArray(list) && list.every(text => typeof text === 'string');
}

/** The photo that all images follow. Fails when it isn't the one any more from which the set was planned. */
export async function primaryPhoto(input: OneclickInput, root: string): Promise<InputPhoto> {
  const photo = primaryOf(input);
  if (!photo) throw fail('缺少已确认实物主照片');
  if ((await currentDigest(join(root, photo.path))) !== photo.sha256)
    throw fail('实物照片已变化，这次没有扣费。请到“基础资料”，用“添加照片”重新添加这张照片');
  return photo;
}
