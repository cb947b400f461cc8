import type { Draft, TitleSuggestions } from '../../contract/drafts.ts';
import { EMOJI } from '../../contract/listing-texts.ts';
import { requiredText } from '../../contract/payload.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import { modelAnswer } from '../model.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';

/** Stores show this many characters of a title. A shorter title is found less often. */
const LENGTH = 30;

/** Words that fit every product, in three orders: one for each title. */
const PHRASES = [
  '新款 实用 日常 百搭 简约 时尚 好物 优选 精选 送礼 多场景 高颜值 上新款',
  '简约 百搭 好物 日常 精选 实用 时尚 新款 送礼 优选 高颜值 多场景 上新款',
  '优选 日常 时尚 实用 送礼 简约 新款 好物 百搭 精选 多场景 上新款 高颜值',
].map(phrases => phrases.split(' '));

/** An attribute value that is useful in a title. */
const USEFUL_VALUE = /^(?![不无没见其]|详见)\p{Script=Han}{2,5}$/u;
const MOST_DETAILS = 4;

const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });

export function suggestTitles(
  request: { id: string; revision: number },
  sidecar: Sidecar,
): Promise<TitleSuggestions> {
  const draft = findRevision(sidecar.records, requiredText(request, 'id'), request.revision);
  const titles = titlesFor(draft);
  const suggestions = {
    id: draft.id,
    titles,
    recommended: titles[0] ?? '',
    notice: '使用前请核对是否与商品相符',
  };
  return modelAnswer(suggestions, sidecar);
}

/** Removes extra spaces and repeated words. Only whole words count: a name may repeat a syllable. */
export function tidyTitle(title: string): string {
  const words = title.split(/\s+/).filter(Boolean);
  return words.filter((word, index) => word !== words[index - 1]).join(' ');
}

function titlesFor({ form }: Draft): string[] {
  const plain = trimmed(form.title).split(EMOJI).join('');
  const title = tidyTitle(plain).replace(/(?<=\p{Script=Han}) | (?=\p{Script=Han})/gu, '');
  if (!title) throw refuse('请先填写商品标题，再生成标题建议', 'no_title');
  const details = (form.attributes ?? [])
    .flatMap(({ value }) => trimmed(value).split('、'))
    .filter(value => USEFUL_VALUE.test(value))
    .slice(0, MOST_DETAILS);
  const words = [...WORDS.segment(title)].map(({ segment }) => segment);
  const titles = new Set<string>();
  for (const [index, phrases] of PHRASES.entries()) {
    // The first title begins with the product, the others with an added word.
    titles.add(
      compose(words, [...new Set([...details, ...phrases])], index > 0, new Set([...titles, form.title])),
    );
  }
  return [...titles];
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
    const added = fill(
      LENGTH - [...product].length,
      additions.filter(text => !product.includes(text)),
    );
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
