import { factText } from '../../../contract/fact-texts.ts';
import type { Message } from './messages.ts';

/** Tells whether other images say the same as a message already, perhaps in other words. */
export type IsShown = (message: Message, others: Message[]) => boolean;

/** The last character of a product's name says what it is ("箱"), so texts can share it without being alike. */
export function alikeness(name: string): IsShown {
  const noun = name.slice(-1);
  return (message, others) =>
    message.keys.every(own =>
      others.some(other =>
        other.keys.some(key => isAlike(own, key) || (isRetold(message, other) && share(own, key, noun))),
      ),
    );
}

/** A line as it is compared with others. */
export function keyOf(line: string): string {
  return line.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
}

function isAlike(one: string, other: string): boolean {
  if (one === other) return true;
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  return short.length > 1 && /\p{Script=Han}/u.test(short) && long.includes(short);
}

/** A selling point retells a fact in its own words. One that quotes a part of the fact says nothing of the other parts. */
function isRetold(one: Message, other: Message): boolean {
  const isOfOneFact = !one.point !== !other.point && one.facts.some(fact => other.facts.includes(fact));
  return isOfOneFact && !isQuoted(one.point ? one : other);
}

function isQuoted({ keys, facts }: Message): boolean {
  return keys.every(key => facts.some(({ value }) => keyOf(factText(value)).includes(key)));
}

/** Characters that say too little to tell what a sentence is about. */
const COMMON = /[可不的无免一二三有用能好更最易多大小上下个时了在也就开]/g;

function share(one: string, other: string, noun: string): boolean {
  const letters =
    one
      .replace(COMMON, '')
      .replaceAll(noun, '')
      .match(/\p{Script=Han}/gu) ?? [];
  return letters.length === 0 || letters.some(letter => other.includes(letter));
}
