import { isFilled } from '../../contract/payload.ts';
import { config } from './config.ts';
import type { Engine } from './engine.ts';
import { fail } from './failure.ts';
import type { OneclickInput } from './input.ts';
import type { ImageCopy, PlanIssue, PlanRecord, RemovedWord, SlotRecord } from './set-record.ts';

const WORDS = {
  /** They say how far something is, which is of no use to a buyer. */
  whole: config.internal_words_exact,
  /** Words of those who make the images. */
  part: config.internal_words_contains,
};
const ACTION_VERBS =
  /擦净|清洁|撕开|剪出|剪取|拉出|对准|按压|贴合|粘贴|固定|盛入|装入|盖上|装袋|收纳|放入|取出/;
const LENGTH_WARNING = '标题宜4到6个字，副标题宜5到8个字';

/** What keeps texts from standing on their images. Each title of a set has to begin in a way of its own. */
export function copyIssues(
  slots: readonly ImageCopy[],
  input: OneclickInput,
  { forbiddenIn }: Pick<Engine, 'forbiddenIn'>,
): PlanIssue[] {
  const beginnings = new Set<string>();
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
        ...WORDS.whole
          .filter(word => plain(text) === plain(word))
          .map(word => issue(`图上文字是内部状态词“${word}”`, text, word)),
        ...WORDS.part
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

/** Advice for texts that are shorter or longer than they look best. Nothing is refused for it. */
export function lengthWarnings({ title, subtitle }: ImageCopy): string[] {
  const fits = title.length >= 4 && title.length <= 6 && subtitle.length >= 5 && subtitle.length <= 8;
  return fits ? [] : [LENGTH_WARNING];
}

/** Takes internal words out of the texts of a plan. A text that has nothing else gets its first form back. */
export function removeInternalWords({ slots, copy_original = [] }: PlanRecord): RemovedWord[] {
  const log: RemovedWord[] = [];
  for (const slot of slots) {
    const { id: slot_id } = slot;
    const original = copy_original.find(({ id }) => id === slot_id);
    const clean = (field: string, text: string) => {
      let rest = text;
      const change = (word: string, after: string) => {
        log.push({ slot_id, field, word, before: rest, after });
        rest = after;
      };
      for (const word of WORDS.whole) if (plain(rest) === plain(word)) change(word, '');
      for (const word of WORDS.part) if (rest.includes(word)) change(word, rest.replaceAll(word, ''));
      return rest.trim();
    };
    const instead = (field: string, after: string, fallback_source: RemovedWord['fallback_source']) => {
      log.push({ slot_id, field, word: null, before: '', after, fallback_source });
      return after;
    };
    for (const field of ['title', 'subtitle'] as const) {
      const cleaned = clean(field, slot[field]);
      const first = cleaned ? '' : clean(field, original?.[field] ?? '');
      slot[field] =
        cleaned ||
        (first ? instead(field, first, 'original_copy') : instead(field, clean(field, slot.role), 'role'));
    }
    slot.labels = slot.labels.map((label, index) => {
      const field = `labels.${index}`;
      const text = clean(field, label.text);
      if (text) return { ...label, text };
      const { action = label.action, action_verb } = original?.labels[index] ?? {};
      const verb = action_verb || ACTION_VERBS.exec(action)?.[0] || action;
      return { ...label, text: instead(field, clean(field, verb), 'action') };
    });
  }
  return log;
}

function plain(text: string): string {
  return text.replaceAll(/\s/g, '');
}
