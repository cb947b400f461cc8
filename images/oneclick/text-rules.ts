import { isFilled } from '../../contract/payload.ts';
import { config } from './config.ts';
import type { Engine } from './engine.ts';
import { fail } from './failure.ts';
import { labelsOf } from './plan-rules.ts';
import type { OneclickInput } from './product-input.ts';
import type { ImageCopy, PlanIssue, PlannedSlot, SlotRecord } from './set-record.ts';

/** They say how far something is, which is of no use to a buyer. */
const STATUS_WORDS = config.internal_words_exact;
const ACTION_VERBS =
  /擦净|清洁|撕开|剪出|剪取|拉出|对准|按压|贴合|粘贴|固定|盛入|装入|盖上|装袋|收纳|放入|取出/;

/** Words of those who make the images. One that the seller says of the product itself, such as “卡扣”, is for buyers. */
function makersWords({ name, facts, copy_info, form }: OneclickInput): string[] {
  const said = JSON.stringify([name, facts, copy_info, form.skus]);
  return config.internal_words_contains.filter(word => !said.includes(word));
}

/** What keeps texts from standing on their images. Each title of a set has to begin in a way of its own. */
export function copyIssues(
  slots: readonly ImageCopy[],
  input: OneclickInput,
  { forbiddenIn }: Pick<Engine, 'forbiddenIn'>,
): PlanIssue[] {
  const beginnings = new Set<string>();
  const unwanted = makersWords(input);
  return slots.flatMap(slot => {
    const { id: slot_id, title, subtitle, labels } = slot;
    const issue = (reason: string, text = '', word?: string): PlanIssue => {
      return { slot_id, reason, text, ...(word && { word }) };
    };
    if (!labels.every(({ text, action }) => isFilled(text) && isFilled(action)))
      return [issue('操作标签缺少文字或动作')];
    const texts = [title, subtitle, ...labels.map(({ text }) => text)];
    const beginning = plain(title).slice(0, 2);
    const isRepeated = beginnings.has(beginning);
    beginnings.add(beginning);
    const forbidden = forbiddenIn(slot, input);
    return [
      ...(isFilled(title) && isFilled(subtitle) ? [] : [issue('主副标题不能为空')]),
      ...texts.flatMap(text => [
        ...STATUS_WORDS.filter(word => plain(text) === plain(word)).map(word =>
          issue(`图上文字是内部状态词“${word}”`, text, word),
        ),
        ...unwanted
          .filter(word => text.includes(word))
          .map(word => issue(`图上文字包含内部规则词“${word}”`, text, word)),
      ]),
      ...[title, subtitle]
        .filter(text => /\p{P}/u.test(text))
        .map(text => issue(`标题不能带标点“${text}”`, text)),
      ...(beginning && isRepeated ? [issue('整套主标题开头两个字必须唯一', title)] : []),
      ...(forbidden ? [issue(forbidden, texts.join(' '))] : []),
    ];
  });
}

/** Fails with everything that is wrong in the texts of the images that are made. */
export function requireGoodCopy(slots: readonly SlotRecord[], input: OneclickInput, engine: Engine): void {
  const issues = copyIssues(
    slots.filter(({ state }) => state !== 'blocked'),
    input,
    engine,
  );
  const numbers = new Map(slots.map(({ id, order }) => [id, order]));
  const reasons = issues.map(({ slot_id, reason }) => `第${numbers.get(slot_id)}张：${reason}`);
  if (reasons.length > 0) throw fail([...new Set(reasons)].join('；'), 'COPY_INVALID');
}

/**
 * Takes internal words out of the texts of images. Of a text that has nothing else, the first form is used again, which is in
 * `planned`, or else what its image is for.
 */
export function removeInternalWords(
  slots: PlannedSlot[],
  planned: readonly ImageCopy[],
  input: OneclickInput,
): void {
  const unwanted = makersWords(input);
  const clean = (text: string) => {
    if (STATUS_WORDS.some(word => plain(text) === plain(word))) return '';
    return unwanted.reduce((rest, word) => rest.replaceAll(word, ''), text).trim();
  };
  for (const slot of slots) {
    const first = planned.find(({ id }) => id === slot.id);
    for (const field of ['title', 'subtitle'] as const)
      slot[field] = clean(slot[field]) || clean(first?.[field] ?? '') || clean(slot.role);
    slot.labels = slot.labels.map((label, index) => {
      const { action = label.action, action_verb } = first?.labels[index] ?? {};
      const verb = action_verb || ACTION_VERBS.exec(action)?.[0] || action;
      return { ...label, text: clean(label.text) || clean(verb) };
    });
  }
}

function plain(text: string): string {
  return text.replaceAll(/\s/g, '');
}

/** The images with the texts that the seller has confirmed. Labels that the seller doesn't send stay. */
export function withCopy(slots: SlotRecord[], copy: unknown): SlotRecord[] {
  const rows: unknown = Array.isArray(copy) ? copy : Object(copy).slots;
  const list = Array.isArray(rows) ? rows.map(Object) : [];
  const texts = new Map(list.map(row => [row.id, row]));
  const isWhole = list.length === slots.length && slots.every(({ id }) => texts.has(id));
  if (!isWhole) throw fail('图片文案不完整，请重新打开这个商品，再确认一次');
  return slots.map(slot => {
    const { title, subtitle, labels = slot.labels } = texts.get(slot.id);
    const kept = labelsOf(labels);
    if (typeof title !== 'string' || typeof subtitle !== 'string' || !title.trim())
      throw fail(`第 ${slot.order} 张的标题不能为空`);
    if (!Array.isArray(labels) || kept.length < labels.length)
      throw fail(`第 ${slot.order} 张的图中标签不完整`);
    return { ...slot, title: title.trim(), subtitle: subtitle.trim(), labels: kept };
  });
}
