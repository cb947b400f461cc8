import { factText } from '../../../contract/products/confirmed-facts.ts';
import { TOLD_WHOLE } from './fact-topics.ts';
import type { Message } from './messages.ts';

/** Whether other images say all of a message already: the same text, or one with it inside. */
export function isShown({ keys }: Message, others: Message[]): boolean {
  return keys.every(own => others.some(other => other.keys.some(key => holds(key, own))));
}

/** Whether another image may say the same in other words. Then this one comes last. */
export type IsRetold = (message: Message, others: Message[]) => boolean;

/** The last character of a product's name says what it is ("箱"), so texts can share it without being alike. */
export function retelling(name: string): IsRetold {
  const noun = name.slice(-1);
  return (message, others) =>
    !TOLD_WHOLE.includes(message.role) &&
    others.some(other =>
      message.keys.some(own =>
        other.keys.some(key => holds(own, key) || (isOfOneFact(message, other) && share(own, key, noun))),
      ),
    );
}

/** A line as it is compared with others. */
export function keyOf(line: string): string {
  return line.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
}

function holds(text: string, part: string): boolean {
  return text === part || (part.length > 1 && /\p{Script=Han}/u.test(part) && text.includes(part));
}

/** A selling point retells a fact in its own words. One that quotes a part of the fact says nothing of the other parts. */
function isOfOneFact(one: Message, other: Message): boolean {
  const isPair = !one.point !== !other.point && one.facts.some(fact => other.facts.includes(fact));
  return isPair && !isQuoted(one.point ? one : other);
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
