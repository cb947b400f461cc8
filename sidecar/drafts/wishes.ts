import type { ProductWord } from './words-from-facts.ts';
import { CLAIMS } from './words-never-written.ts';

/** What the seller wants the texts to say, and what they must not say. */
export interface Wishes {
  wanted: string[];
  unwanted: string[];
}

const LONGEST_WORD = 8;

const UNWANTED = /(?:不要|不用|不能|别|去掉|删掉|避免)(?:再|出现|突出|强调|提到?|写|带|加)*/;
const WANTED =
  /突出|强调|体现|主打|重点[写说]|提到|提及|包含|面向|针对|写[上入明]?(?!作业|字|真|法)|加[上入]|带上/;
/** Said about pictures, or about how the seller wants it to sound. */
const NO_WORD = /图|照片|背景|画面|标题|文案|描述|方案|资料|字数|一[点些下个种]|[得更再]|吸引|简[洁短]|长|短/;
const AROUND_WORD =
  /^[出了要：:“”"'「」 ]+|(?:的?(?:特点|卖点|优点|功能|场景|字样|人群|效果)|[这几两]+个字|等|“|”|["'」 ])+$/g;

/** "突出密封耐热，标题里写送礼，别写学生" wants two words and forbids the third. */
export function wishesOf(content: string): Wishes {
  const wishes: Wishes = { wanted: [], unwanted: [] };
  for (const clause of content.split(/[，,。；;！!\n]+/)) {
    const [unwanted] = UNWANTED.exec(clause) ?? [];
    const [verb = ''] = unwanted ? [unwanted] : (WANTED.exec(clause) ?? []);
    if (!verb) continue;
    const place = clause.indexOf(verb);
    if (/图|照片|背景|画面/.test(clause.slice(0, place))) continue;
    const words = clause
      .slice(place + verb.length)
      .split(/[、和与及跟]|以及|还有/)
      .map(word => word.replace(AROUND_WORD, ''))
      .filter(word => /^[\p{Script=Han}A-Za-z\d]{2,8}$/u.test(word) && !NO_WORD.test(word));
    if (unwanted) wishes.unwanted.push(...words);
    else wishes.wanted.push(...words.filter(word => !CLAIMS.test(word)));
  }
  return wishes;
}

/** Short wishes stand together in a title, as the seller has said them, or else one by one. */
export function wishedWords(wanted: string[]): ProductWord[] {
  const together = wanted.join('');
  const halves = wanted
    .filter(word => /^\p{Script=Han}{4}$/u.test(word))
    .flatMap(word => [word.slice(0, 2), word.slice(2)]);
  const texts = new Set([...(together.length <= LONGEST_WORD ? [together] : []), ...wanted, ...halves]);
  return [...texts].filter(Boolean).map(text => ({ text, topic: 'feature' }));
}
