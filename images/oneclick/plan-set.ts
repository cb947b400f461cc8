/*
 * Takes a set from its input to ten images that are either planned or blocked. The plan is asked
 * for, corrected at most once, and its texts are edited in one or two rounds, each changing the
 * same slot objects in place. Internal words are removed last, and what is still wrong decides
 * which images are blocked. Plan and images are saved together at the end. After an interruption
 * the work starts over, and the fixed keys of the requests bring back the answers already paid
 * for.
 */
import { isRecord } from '../../contract/payload.ts';
import { messageOf } from '../../platform/failure.ts';
import { config, SLOTS } from './config.ts';
import type { Engine } from './engine.ts';
import { fail } from './failure.ts';
import { askText } from './paid-calls.ts';
import { labelsOf, type MadePlan, NOT_IN_USE, validatePlan } from './plan-rules.ts';
import { type OneclickInput, toldInput } from './product-input.ts';
import { parse, question } from './request-format.ts';
import type { Answer, PlanIssue, PlannedSlot, SetRecord, SlotRecord } from './set-record.ts';
import { evidence } from './size-relation.ts';
import { copyIssues, removeInternalWords } from './text-rules.ts';

const PLAN_TOKENS = 6000;
const EDIT_TOKENS = 3200;
const MOST_EDITS = 2;

/** Plans the ten images and their texts. */
export async function planSet(set: SetRecord, engine: Engine): Promise<void> {
  const { input } = set;
  const { slots, ...plan } = await askForPlan(set, engine);
  // Kept from before the edits, which overwrite the slots, so that the removal of internal words
  // has the planned texts to fall back on.
  const planned = slots.map(({ id, title, subtitle, labels }) => ({ id, title, subtitle, labels }));
  let issues = copyIssues(slots, input, engine);
  for (let round = 1; round <= MOST_EDITS; round += 1) {
    // The first round runs even without an issue. A second follows only if an issue still names a
    // word; others, such as titles that begin alike, don't cause one.
    await editCopy(set, slots, issues, round, engine);
    issues = copyIssues(slots, input, engine);
    if (!issues.some(({ word }) => word)) break;
  }
  removeInternalWords(slots, planned, input);

  // The texts are checked again because the removal has changed them. The issues of the plan
  // itself are carried over, as editing texts doesn't settle them.
  const open = [...plan.plan_issues, ...copyIssues(slots, input, engine)];
  set.plan = plan;
  set.slots = slots.map(slot => newSlot(slot, open));
  await engine.sets.save(set);
}

/** A plan that breaks a rule is corrected once. What is still wrong then keeps only its image from being made. */
async function askForPlan(set: SetRecord, engine: Engine): Promise<MadePlan> {
  const { input } = set;
  const instructions = planInstructions(input);
  const told = toldInput(input);
  // Only parsing happens in `read`. If the rules were checked there, a broken one would make the
  // paid answer unusable and stop the set, and the correction below would never be asked for.
  const first = await askText(engine, set, {
    key: 'planning',
    label: '准备10张文案与画面',
    payload: question(instructions, JSON.stringify(told), PLAN_TOKENS),
    read: parse,
  });
  try {
    return validatePlan(first, input);
  } catch (error) {
    return askText(engine, set, {
      key: 'planning-correction',
      label: '纠正10张文案与画面',
      payload: question(
        `${instructions}\n只纠正规划问题一次 返回完整10张JSON`,
        JSON.stringify({ input: told, plan: first, issues: messageOf(error) }),
        PLAN_TOKENS,
      ),
      // Here the check belongs in `read`, as no further correction follows. Broken rules come back
      // as issues, but an answer that is no plan at all stops the set.
      read: answer => validatePlan(parse(answer), input, false),
    });
  }
}

function planInstructions(input: OneclickInput): string {
  // The rules and the evidence are the same lists that the check accepts ids from, so the model is
  // told all it may cite.
  return [
    config.plan_prompt,
    `10张的职责依次为：${JSON.stringify(config.roles)}`,
    '可用规则及触发条件：',
    JSON.stringify(config.rules),
    `大小关系只能引用这些依据：${JSON.stringify(evidence(input))}`,
  ].join('\n');
}

/** Lets the model edit the texts of all images together. */
async function editCopy(
  set: SetRecord,
  slots: PlannedSlot[],
  copy_rejections: PlanIssue[],
  round: number,
  engine: Engine,
): Promise<void> {
  const ids = slots.map(({ id }) => id);
  const instructions = `${config.copy_edit_prompt}\n不在已确认事实中的卖点不是违规，不要因此生成slot_issues；只保留内部词、违禁词和真实产品名称规则问题。`;
  const about = { slots, confirmed: toldInput(set.input), copy_rejections };
  // The round is part of the key. Otherwise the second round would get the stored answer of the
  // first.
  const edited = await askText(engine, set, {
    key: `copy-editing-${round}`,
    label: '整套文案编辑',
    payload: question(instructions, JSON.stringify(about), EDIT_TOKENS),
    read: answer => readEdits(answer, ids),
  });
  // Only title, subtitle and labels are replaced, so an edit can't change the scene or the facts.
  for (const slot of slots) Object.assign(slot, edited.get(slot.id));
}

/** The edited texts, by the ids of their images. */
type Edits = Map<string, Pick<PlannedSlot, 'title' | 'subtitle' | 'labels'>>;

function readEdits(answer: Answer, ids: string[]): Edits {
  const edited = parse(answer);
  const { slots } = isRecord(edited) ? edited : {};
  const rows = Array.isArray(slots) ? slots.filter(isRecord) : [];
  const copy: Edits = new Map(
    rows
      .filter(
        ({ id, title, subtitle }) =>
          ids.includes(String(id)) && typeof title === 'string' && typeof subtitle === 'string',
      )
      .map(({ id, title, subtitle, labels }) => [
        String(id),
        { title: String(title).trim(), subtitle: String(subtitle).trim(), labels: labelsOf(labels) },
      ]),
  );
  // Both counts are needed: ten rows with one id twice leave nine entries, and an eleventh row
  // with an unknown id still leaves ten. An empty title passes here and is found by the check of
  // the texts.
  if (rows.length !== SLOTS || copy.size !== SLOTS) throw fail('编辑后的文案不完整');
  return copy;
}

/** An image that shows the product beside its object is made all the same. Anything else that is wrong keeps it from being made. */
function newSlot(slot: PlannedSlot, issues: PlanIssue[]): SlotRecord {
  // Images are blocked one by one, so a fault in one leaves the others selected.
  const own = issues.filter(({ slot_id, reason }) => slot_id === slot.id && reason !== NOT_IN_USE);
  const reasons = new Set(own.map(({ reason }) => reason));
  const isBlocked = reasons.size > 0;
  return {
    ...slot,
    state: isBlocked ? 'blocked' : 'planned',
    ...(isBlocked && { blocking_reason: [...reasons].join('；') }),
    selected: !isBlocked,
    generation: 0,
    image_path: '',
    sha256: '',
    active_version_id: null,
    versions: [],
  };
}
