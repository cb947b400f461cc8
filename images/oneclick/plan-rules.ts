/*
 * Turns the loose JSON of a model into typed images and lists what is wrong with them. A fault in
 * the structure throws at once, while a broken rule becomes an issue that carries the id of its
 * image. Each image is first checked alone against the facts, variants and sizes of the input. The
 * rules for the whole set come after that, because an image counts as a real scene only if its own
 * issues allow it.
 */
import { isFilled, isRecord } from '../../contract/payload.ts';
import { config, SLOTS } from './config.ts';
import { fail } from './failure.ts';
import type { OneclickInput } from './product-input.ts';
import type { PlanIssue, PlannedLabel, PlannedSlot, PlanRecord } from './set-record.ts';
import { evidence, sizeRelation } from './size-relation.ts';
import { isUsageFact, namesUsage } from './usage-facts.ts';

/** The scene shows the product beside its object rather than in use. It is a warning, since the model may do better than its words. */
export const NOT_IN_USE = '真实场景没有对象正在执行已确认用途的状态';

/**
 * There is no dot or slash among the allowed characters, so an id such as '../x' is refused.
 */
const SLOT_ID = /^[\w-]{1,100}$/;
const FEWEST_SCENES = 6;
const MOST_PRODUCT_SHOTS = 3;
/** One of them says that something is being done with the product. */
const ACTIONS =
  /固定在|贴合在|粘贴在|贴在|安装在|已固定|已贴合|已安装|正在使用|正在固定|正在贴合|盛入|盛在|装入|装好|盛放|承装|收纳进|收纳在|放入|放进|夹入|摆放|按压贴合|用于/;
/** The opposite: it isn't done yet. */
const NOT_YET = /(?:尚未|未|没有|不曾|待)被?(?:固定|贴合|安装|使用|盛入|装入|承装|收纳)/;

/** The plan of a set with its images, before their texts are edited. */
export interface MadePlan extends PlanRecord {
  slots: PlannedSlot[];
}

/**
 * Checks a plan as a model has made it, and completes it. Fails when it isn't a plan at all; with `isStrict`, also when an image
 * breaks a rule. Else `plan_issues` says so.
 */
export function validatePlan(made: unknown, input: OneclickInput, isStrict = true): MadePlan {
  // Anything but an object leaves both undefined, so it fails below as an incomplete plan.
  const { slots, rules } = isRecord(made) ? made : {};
  const known = config.rules.map(({ id }) => id);
  if (!Array.isArray(slots) || slots.length !== SLOTS)
    throw fail('图片规划不是完整的10张', 'PLAN_STRUCTURE_INVALID');
  if (!Array.isArray(rules) || !rules.every(rule => known.includes(rule)))
    throw fail('图片规划使用了不认识的规则', 'PLAN_STRUCTURE_INVALID');
  // Issues and edited texts find their image by its id, so two images must not share one.
  const ids = new Set<string>();
  const planned = slots.map((slot: unknown, index) => {
    if (!isRecord(slot)) throw fail('图片规划的内容无法读取', 'MODEL_OUTPUT_INVALID');
    const { id } = slot;
    if (typeof id !== 'string' || !SLOT_ID.test(id)) throw fail('图片任务编号无效', 'MODEL_OUTPUT_INVALID');
    if (ids.has(id)) throw fail('图片规划里有重复的编号', 'MODEL_OUTPUT_INVALID');
    ids.add(id);
    // The position in the list decides the order, from 1 up, whatever number the model has
    // written.
    return checkSlot({ ...slot, id, order: index + 1 }, input);
  });
  const plan_issues = [...planned.flatMap(({ issues }) => issues), ...issuesOfSet(planned)];
  if (plan_issues.length > 0 && isStrict)
    throw fail(
      plan_issues.map(({ slot_id, reason }) => `${slot_id} ${reason}`).join('；'),
      'PLAN_RULE_INVALID',
    );
  return { rules, slots: planned.map(({ slot }) => slot), plan_issues };
}

/**
 * The issues stay beside their image, since the count of real scenes depends on them.
 */
interface Checked {
  slot: PlannedSlot;
  issues: PlanIssue[];
}

type Made = Record<string, unknown> & Pick<PlannedSlot, 'id' | 'order'>;

/**
 * Fills every field even when the model's value is unusable, so that a faulty image can still be
 * kept and shown with its reasons. Checks therefore look at the raw value where the conversion
 * would hide a fault: ['f1', 7] becomes ['f1'] in the slot, but is still reported.
 */
function checkSlot(made: Made, input: OneclickInput): Checked {
  const { title, subtitle, role, layout, scene, labels, usage_scene, quantity } = made;
  const factIds = input.facts.map(({ id }) => id);
  const skuIds = input.form.skus.map(({ id }) => id);
  const evidenceIds = evidence(input).map(({ id }) => id);
  const usageFacts = input.facts.filter(fact => listOf(made.usage_fact_ids).includes(fact.id));
  const usage_object = text(made.usage_object);
  const usage_status = text(made.usage_status);
  // The object has to appear in a cited fact and in the scene, as 排插 does in 把排插固定在桌下. Values are
  // searched as JSON, so one that isn't a string works too.
  const isNamed =
    namesUsage(usage_object) &&
    usageFacts.some(({ value }) => JSON.stringify(value ?? '').includes(usage_object)) &&
    text(scene).includes(usage_object);
  // The space keeps a 未 at the end of the status from joining a 固定 at the start of the scene.
  const isUndone = NOT_YET.test(`${usage_status} ${text(scene)}`);
  // Both texts need an action. With the status 排插固定在桌下, the scene 排插在桌下 still fails, since it only
  // says where the object is.
  const isInUse =
    usage_status.includes(usage_object) && ACTIONS.test(usage_status) && ACTIONS.test(text(scene));

  const slot: PlannedSlot = {
    id: made.id,
    order: made.order,
    role: text(role),
    layout: text(layout),
    scene: text(scene),
    title: text(title),
    subtitle: text(subtitle),
    labels: labelsOf(labels),
    fact_ids: listOf(made.fact_ids),
    sku_ids: listOf(made.sku_ids),
    usage_scene: usage_scene === true,
    usage_object,
    usage_status,
    usage_fact_ids: listOf(made.usage_fact_ids),
    product_only: usage_scene !== true,
    angle: text(made.angle),
    background: text(made.background),
    quantity: Number.isInteger(quantity) ? Number(quantity) : 0,
    size_evidence_ids: listOf(made.size_evidence_ids),
    size_relation: '',
    size_proportions: null,
    relations: Array.isArray(made.relations) ? made.relations : [],
  };
  // It works from the variants and evidence just collected, and must run before the checks, where
  // an empty relation is a fault.
  Object.assign(slot, sizeRelation(slot, input));

  // True means wrong, and an image can collect several reasons. A negated state rules out
  // NOT_IN_USE, so it is reported as the fault that blocks an image and not as the mere warning.
  const checks: [isWrong: boolean, reason: string][] = [
    [![title, subtitle, scene].every(isFilled), '标题副标题或场景说明缺失'],
    [![role, layout].every(isFilled), '缺少职责或版式'],
    [
      !isListOf(made.fact_ids, factIds) || slot.fact_ids.length === 0 || !isListOf(made.sku_ids, skuIds),
      '引用了不存在的商品事实或SKU',
    ],
    [typeof usage_scene !== 'boolean' || !Array.isArray(made.usage_fact_ids), '缺少明确场景判定与用途来源'],
    [
      slot.usage_scene &&
        (!isListOf(made.usage_fact_ids, factIds) ||
          slot.usage_fact_ids.length === 0 ||
          !usageFacts.every(isUsageFact)),
      '真实场景没有已确认用途事实',
    ],
    [slot.usage_scene && !isNamed, '真实场景的用途对象不在用途事实或画面里'],
    [slot.usage_scene && isUndone, '真实场景包含否定状态，不能出图'],
    [slot.usage_scene && !isUndone && !isInUse, NOT_IN_USE],
    [!Array.isArray(labels) || slot.labels.length < labels.length, '操作标签缺少文字或动作'],
    [!isListOf(made.size_evidence_ids, evidenceIds), '大小关系缺少合法依据'],
    [slot.size_relation === '', '多个SKU之间没有大小依据'],
  ];
  const issues = checks.flatMap(([isWrong, reason]) => (isWrong ? [{ slot_id: slot.id, reason }] : []));
  return { slot, issues };
}

function issuesOfSet(planned: Checked[]): PlanIssue[] {
  const issues: PlanIssue[] = [];
  const add = ({ id }: PlannedSlot, reason: string) => void issues.push({ slot_id: id, reason });

  const shots = new Set<string>();
  let alone = 0;
  for (const { slot } of planned) {
    if (!slot.product_only) continue;
    alone += 1;
    const { angle, background, quantity } = slot;
    // Spaces don't make a shot different: '正 面', '白色' and 1 give 正面|白色|1, the same as without the
    // space.
    const shot = [angle, background, quantity].join('|').replaceAll(/\s/g, '');
    if (alone > MOST_PRODUCT_SHOTS) add(slot, '纯商品图最多3张');
    if (!angle || !background || quantity < 1) add(slot, '纯商品图需要明确角度背景数量');
    if (shots.has(shot)) add(slot, '纯商品图角度背景数量全部重复');
    shots.add(shot);
  }
  const [first] = planned;
  if (first && !first.slot.usage_scene) add(first.slot, '01必须是真实使用场景');
  // NOT_IN_USE contains 场景 itself and has to be let through by name. A missing layout doesn't stop
  // an image from counting as a scene, but a reason about its use or scene does.
  const isScene = ({ slot, issues }: Checked) =>
    slot.usage_scene && issues.every(({ reason }) => reason === NOT_IN_USE || !/用途|场景/.test(reason));
  const others = planned.filter(checked => !isScene(checked));
  const missing = FEWEST_SCENES - (planned.length - others.length);
  // With four good scenes two are missing, so the first two of the other six are named. With
  // seven, the difference is -1, and without the zero the slice would still name two of the other
  // three.
  for (const { slot } of others.slice(0, Math.max(0, missing))) add(slot, '真实使用场景不足6张');
  // The later of two neighbours gets the issue. Two empty layouts count as equal, too.
  for (const [index, { slot }] of planned.entries())
    if (index > 0 && slot.layout === planned[index - 1]?.slot.layout) add(slot, '相邻两张版式重复');
  return issues;
}

/** The labels that have all they need. */
export function labelsOf(labels: unknown): PlannedLabel[] {
  if (!Array.isArray(labels)) return [];
  // Incomplete labels are dropped without a word. The caller notices by comparing the lengths, as
  // with [{ text: '贴上' }], where one label becomes none.
  return labels.filter(isRecord).flatMap(({ text, action, action_verb }) => {
    if (!isFilled(text) || !isFilled(action)) return [];
    return [{ text: text.trim(), action: action.trim(), ...(isFilled(action_verb) && { action_verb }) }];
  });
}

function isListOf(list: unknown, known: string[]): boolean {
  // An empty list passes, so a caller that needs an entry has to check the length as well.
  return Array.isArray(list) && list.every(id => known.includes(id));
}

function listOf(list: unknown): string[] {
  return Array.isArray(list) ? list.filter(id => typeof id === 'string') : [];
}

function text(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
