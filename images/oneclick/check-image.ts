/*
 * Puts a finished image before the models twice and returns its faults as sentences, so an empty
 * list means that none was found. The first question shows it beside the product photo, with the
 * facts and rules of the set. The second has its texts read, and these are then compared with the
 * planned ones. An answer of the wrong form throws, so it can't pass for an image without faults.
 */
import { isRecord } from '../../contract/payload.ts';
import { config } from './config.ts';
import type { Engine } from './engine.ts';
import { fail } from './failure.ts';
import { askText } from './paid-calls.ts';
import type { InputPhoto } from './product-input.ts';
import { rulesOf } from './prompts.ts';
import { compareOcr, expectedLines } from './read-texts.ts';
import type { Stage } from './repair-stages.ts';
import { parse, question } from './request-format.ts';
import type { Answer, FileRef, SetRecord, SlotRecord } from './set-record.ts';

const CHECK_TOKENS = 1200;

interface CheckedImage {
  photo: InputPhoto;
  image: FileRef;
  /**
   * Together with `base` this forms the keys of both requests, so each stage of an image has its
   * own pair.
   */
  stage: Stage;
  base: string;
}

/** What is wrong with an image: one question is about what it shows, the other about its texts. */
export async function checkImage(
  set: SetRecord,
  slot: SlotRecord,
  { photo, image, stage, base }: CheckedImage,
  engine: Engine,
): Promise<string[]> {
  const { input, plan } = set;
  const { id, order, scene, sku_ids, size_relation, usage_scene, usage_object, usage_status } = slot;
  const { appearance, relations } = input.image_intake;
  // The planned texts are left out here, because they are compared after the second question.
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
  // The request names the slot but not the expected lines, so the model can't simply repeat them.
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
  // The lists decide, not `passed`: an answer with true and one minor issue still gives one fault.
  return [...hard_issues, ...minor_issues];
}

function readLines(answer: Answer): string[] {
  const read = parse(answer);
  const { lines } = isRecord(read) ? read : {};
  // An empty list is a valid reading, a missing one is not.
  if (!isTexts(lines)) throw fail('识字结果格式无效，已保留本版本核对请求');
  return lines;
}

function isTexts(list: unknown): list is string[] {
  return Array.isArray(list) && list.every(text => typeof text === 'string');
}
