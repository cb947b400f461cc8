/*
 * Makes, checks and cleans the titles of drafts. `suggestTitles` and `orderTitles` find the draft
 * at its revision, clean the name and hand over to `nextTitles`, which collects words from the
 * form and counts the runs of each draft. `plannedTitle` makes a single title from given material
 * without that count. `validateTitle` judges a title and changes nothing.
 */
import { TITLE_LENGTH } from '../../contract/limits.ts';
import type { Draft, TitleOrder, TitleSuggestions, TitleVerdict } from '../../contract/listings/drafts.ts';
import { EMOJI } from '../../contract/listings/emoji-and-length.ts';
import { asList, asText, isRecord, requiredText, text } from '../../contract/payload.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import type { Kind } from '../database.ts';
import { MODEL_NAME, modelProposal } from '../model-answers.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';
import { type KnownFact, wordsOf, wordsOfSentences } from './words-from-facts.ts';
import { ordinaryWords, type TitleMaterial, titlesFor } from './words-in-titles.ts';
import { BANNED, PRAISE } from './words-never-written.ts';

/** How often titles were made for a draft. */
const TITLE_RUNS: Kind<number> = { name: 'title_runs' };
/** After these, the titles begin again with the first ones. */
const MOST_RUNS = 12;

export async function suggestTitles(
  request: { id: string; revision: number },
  sidecar: Sidecar,
): Promise<TitleSuggestions> {
  const draft = findRevision(sidecar.records, requiredText(request, 'id'), request.revision);
  // A title of nothing but emojis or banned words is empty after this, and is refused like a
  // missing one.
  const name = plainName(trimmed(draft.form.title));
  if (!name) throw refuse('请先填写商品标题，再生成标题建议', 'no_title');
  const titles = await nextTitles(draft, name, [], sidecar);
  return { id: draft.id, titles, recommended: titles[0] ?? '', notice: '使用前请核对是否与商品相符' };
}

export async function orderTitles(
  order: TitleOrder,
  sidecar: Sidecar,
): Promise<{ titles: string[]; model: string }> {
  const draft = findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  const name = plainName(text(order, 'source_title'));
  if (!name) throw refuse('请先填写商品名称，再生成标题', 'no_title');
  // Anything but a record counts as an empty context, so taking it apart can't throw.
  const { adopted_selling_points } = isRecord(order.context) ? order.context : {};
  const points = asList(adopted_selling_points).map(asText);
  return { titles: await nextTitles(draft, name, points, sidecar), model: MODEL_NAME };
}

export function validateTitle(
  request: { id: string; revision: number; title: string },
  { records }: Sidecar,
): TitleVerdict {
  findRevision(records, requiredText(request, 'id'), request.revision);
  const title = text(request, 'title').trim();
  // Counts code points: a rare character such as "𠮷" is 1 here, but 2 in `title.length`.
  const length = [...title].length;
  const reasons = [
    ...(length === TITLE_LENGTH ? [] : [`标题要正好 ${TITLE_LENGTH} 个字，现在有 ${length} 个`]),
    ...[...new Set(title.match(BANNED))].map(word => `标题不能包含“${word}”`),
    ...(EMOJI.test(title) ? ['标题不能包含表情符号'] : []),
  ];
  return { valid: reasons.length === 0, title, reasons };
}

/** The title of a proposed plan. It is another one than those that are known. */
export function plannedTitle(material: TitleMaterial, known: string[]): string {
  const name = plainName(material.name);
  if (!name) throw refuse('请先填写商品名称，再生成方案', 'no_title');
  // When no title can be made, the result is an empty text and not an error.
  const [title = ''] = titlesFor({ ...material, name }, known);
  return title;
}

/** Removes extra spaces and repeated words. Only whole words count: a name may repeat a syllable. */
export function tidyTitle(title: string): string {
  const words = title.split(/\s+/).filter(Boolean);
  // Compares neighbours only: "收纳箱 收纳箱 大号" becomes "收纳箱 大号", while "大号 收纳箱 大号" stays.
  return words.filter((word, index) => word !== words[index - 1]).join(' ');
}

/** A seller who isn't content can ask again, and gets other titles. */
async function nextTitles(draft: Draft, name: string, points: string[], sidecar: Sidecar): Promise<string[]> {
  const { records } = sidecar;
  // The first run is 0. The number goes to `titlesFor`, which is how a repeated request differs
  // from the one before.
  const run = records.read(TITLE_RUNS, draft.id) ?? 0;
  const { title, description = '', attributes = [], skus = [], category1 } = draft.form;
  const facts = [
    ...attributes.map(({ name, value }) => ({ field: name, value: trimmed(value) })),
    ...points.map(factOfPoint),
  ];
  const words = [...wordsOf(facts, skus), ...wordsOfSentences(description, skus)];
  const ordinary = ordinaryWords(name, skus, sidecar.categories, category1);
  const titles = await modelProposal(
    titlesFor({ name, words, ordinary }, [name, trimmed(title)], run),
    sidecar,
  );
  // Written only after the proposal has arrived, so a failed one doesn't use up a run. After run
  // 11 comes 0 again.
  records.write(TITLE_RUNS, draft.id, (run + 1) % MOST_RUNS);
  return titles;
}

/** "材质：榉木" and "露营、野餐都合适" are about the material and the use. */
function factOfPoint(point: string): KnownFact {
  // The endings that the selling points add are cut off again: "露营、野餐都合适" gives "露营、野餐", and
  // "适合老人" gives "老人".
  if (point.endsWith('都合适')) return { field: '适用场景', value: point.slice(0, -3) };
  if (point.startsWith('适合')) return { field: '适用人群', value: point.slice(2) };
  // The field ends at the first "：" and may contain no "，" or "、". "轻便，材质：布" therefore doesn't
  // match, and the whole point becomes the value of "卖点".
  const [, field = '卖点', value = point] = /^([^：，、]+)：(.+)$/.exec(point) ?? [];
  return { field, value };
}

/** A product's name without what no text may contain. */
export function plainName(name: string): string {
  const allowed = name.split(EMOJI).join('').replace(BANNED, '').replace(PRAISE, '');
  // Repeated words can be found only while the spaces are there, so these go last. Spaces next to
  // a Chinese character disappear, those between other words stay: "手持 挂烫机 USB C" becomes
  // "手持挂烫机USB C".
  return tidyTitle(allowed).replace(/(?<=\p{Script=Han}) | (?=\p{Script=Han})/gu, '');
}
