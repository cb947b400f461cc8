import type { Draft, TitleOrder, TitleSuggestions, TitleVerdict } from '../../contract/drafts.ts';
import { EMOJI } from '../../contract/listing-text-limits.ts';
import { requiredText, text } from '../../contract/payload.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import type { Kind } from '../database.ts';
import { MODEL_NAME, modelProposal } from '../model-answers.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';

/** Stores show this many characters of a title. A shorter title is found less often. */
const LENGTH = 30;

/** Words that the marketplace forbids in titles. */
const BANNED = /全网最低/g;

/** How often titles were made for a draft. */
const TITLE_RUNS: Kind<number> = { name: 'title_runs' };
/** After these, the titles begin again with the first ones. */
const MOST_RUNS = 12;

/** Words that fit every product, in three orders: one for each title. */
const PHRASES = [
  '新款 实用 日常 百搭 简约 时尚 好物 优选 精选 送礼 多场景 高颜值 上新款',
  '简约 百搭 好物 日常 精选 实用 时尚 新款 送礼 优选 高颜值 多场景 上新款',
  '优选 日常 时尚 实用 送礼 简约 新款 好物 百搭 精选 多场景 上新款 高颜值',
].map(phrases => phrases.split(' '));

/** Only for products with a very short name: the others can't fill their title. */
const SPARE_PHRASE = '好用';

/** An attribute value that is useful in a title. */
const USEFUL_VALUE = /^(?![不无没见其]|详见)\p{Script=Han}{2,5}$/u;
const MOST_DETAILS = 4;

const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });

export async function suggestTitles(
  request: { id: string; revision: number },
  sidecar: Sidecar,
): Promise<TitleSuggestions> {
  const draft = findRevision(sidecar.records, requiredText(request, 'id'), request.revision);
  const name = plainName(trimmed(draft.form.title));
  if (!name) throw refuse('请先填写商品标题，再生成标题建议', 'no_title');
  const titles = await nextTitles(draft, name, sidecar);
  return { id: draft.id, titles, recommended: titles[0] ?? '', notice: '使用前请核对是否与商品相符' };
}

export async function orderTitles(
  order: TitleOrder,
  sidecar: Sidecar,
): Promise<{ titles: string[]; model: string }> {
  const draft = findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  const name = plainName(text(order, 'source_title'));
  if (!name) throw refuse('请先填写商品名称，再生成标题', 'no_title');
  return { titles: await nextTitles(draft, name, sidecar), model: MODEL_NAME };
}

export function validateTitle(
  request: { id: string; revision: number; title: string },
  { records }: Sidecar,
): TitleVerdict {
  findRevision(records, requiredText(request, 'id'), request.revision);
  const title = text(request, 'title').trim();
  const length = [...title].length;
  const reasons = [
    ...(length === LENGTH ? [] : [`标题需要正好${LENGTH}个字，现在有 ${length} 个`]),
    ...[...new Set(title.match(BANNED))].map(word => `标题不能包含“${word}”`),
    ...(EMOJI.test(title) ? ['标题不能包含表情符号'] : []),
  ];
  return { valid: reasons.length === 0, title, reasons };
}

/** The title of a proposed plan. It is another one than the title that there is. */
export function plannedTitle(name: string, details: string[], present = ''): string {
  const product = plainName(name);
  if (!product) throw refuse('请先填写商品名称，再生成方案', 'no_title');
  return titlesFor(product, details).find(title => title !== present) ?? '';
}

/** Removes extra spaces and repeated words. Only whole words count: a name may repeat a syllable. */
export function tidyTitle(title: string): string {
  const words = title.split(/\s+/).filter(Boolean);
  return words.filter((word, index) => word !== words[index - 1]).join(' ');
}

/** A seller who isn't content can ask again, and gets other titles. */
async function nextTitles(draft: Draft, name: string, sidecar: Sidecar): Promise<string[]> {
  const { records } = sidecar;
  const run = records.read(TITLE_RUNS, draft.id) ?? 0;
  const { title, attributes = [] } = draft.form;
  const details = attributes.flatMap(({ value }) => trimmed(value).split('、'));
  const titles = await modelProposal(titlesFor(name, details, title, run), sidecar);
  records.write(TITLE_RUNS, draft.id, (run + 1) % MOST_RUNS);
  return titles;
}

/** A product's name without what no title may contain. */
function plainName(name: string): string {
  const allowed = name.split(EMOJI).join('').replace(BANNED, '');
  return tidyTitle(allowed).replace(/(?<=\p{Script=Han}) | (?=\p{Script=Han})/gu, '');
}

/** Three titles. Those of a later run are different from all earlier ones. */
function titlesFor(name: string, details: string[], present?: string, run = 0): string[] {
  const useful = details.filter(value => USEFUL_VALUE.test(value)).slice(0, MOST_DETAILS);
  const words = [...WORDS.segment(name)].map(({ segment }) => segment);
  const titles = new Set<string>();
  for (let first = 0; first <= run; first += 1) {
    for (const [index, phrases] of PHRASES.entries()) {
      const additions = [...new Set([...useful, ...phrases])];
      const inOrder = [...additions.slice(first), ...additions.slice(0, first)];
      // The first title begins with the product, the others with an added word.
      titles.add(compose(words, inOrder, index > 0, new Set([...titles, name, present])));
    }
  }
  return [...titles].slice(-PHRASES.length);
}

/** Removes words from the end of the product's name, until the added words can fill the title to its exact length. */
function compose(
  words: string[],
  additions: string[],
  leading: boolean,
  known: Set<string | undefined>,
): string {
  for (let count = words.length; count > 0; count -= 1) {
    const product = words.slice(0, count).join('').trim();
    const open = LENGTH - [...product].length;
    const usable = additions.filter(text => !product.includes(text));
    const added = fill(open, usable) ?? fill(open, [...usable, SPARE_PHRASE]);
    const [first = '', ...rest] = added ?? [];
    const title = leading ? [first, product, ...rest].join('') : [product, first, ...rest].join('');
    if (added && !known.has(title)) return title;
  }
  return fill(LENGTH, additions)?.join('') ?? '';
}

/** Texts that together have exactly this length. Earlier texts are preferred. */
function fill(length: number, [text, ...others]: string[]): string[] | undefined {
  if (length === 0) return [];
  if (length < 0 || text === undefined) return undefined;
  const rest = fill(length - [...text].length, others);
  return rest ? [text, ...rest] : fill(length, others);
}
