import { LONGEST_SPEC_VALUE, LONGEST_TITLE } from '../limits.ts';

export const EMOJI = /\p{Emoji_Presentation}|\uFE0F|\u20E3/u;

/** Behind a digit, this makes an emoji of it. */
const KEYCAP = /\uFE0F?\u20E3/gu;
/** Whole emojis with all their parts, and signs that nobody sees. */
const DECORATION = /\p{RGI_Emoji}|\p{Emoji_Presentation}|\p{Cf}|\uFE0F/gv;

/** A text from elsewhere as stores take it: without emojis, in one line. Stays as it is when it has nothing else. */
export function withoutEmoji(text: string): string {
  const plain = text.replace(KEYCAP, '').replace(DECORATION, '').replace(/\s+/g, ' ').trim();
  return plain || text.trim();
}

/** A value of a SKU as the seller typed or pasted it. Removes spaces around it, which nobody sees. */
export function typedSpecValue(text: string): string {
  return listingText(text.trim(), '规格文字', LONGEST_SPEC_VALUE);
}

/** A pasted title can have signs that nobody sees. With them, one that looks too short would count as long enough. */
export function typedTitle(text: string): string {
  return listingText(text.replace(/\p{Cf}/gu, ''), '标题', LONGEST_TITLE);
}

/** Why no store takes a text of a SKU that nobody has typed, such as one from a table. Empty when stores take it. */
export function specValueFault(text: string, name = '规格文字'): string {
  if ([...text].length > LONGEST_SPEC_VALUE) return `${name}超过 ${LONGEST_SPEC_VALUE} 个字`;
  return EMOJI.test(text) ? `${name}有表情符号` : '';
}

/** Refuses a text that no store would take. Counts characters, not UTF-16 units. */
function listingText(text: string, name: string, longest: number): string {
  const length = [...text].length;
  if (length > longest) throw new Error(`${name}最多 ${longest} 个字，现在有 ${length} 个`);
  if (EMOJI.test(text)) throw new Error(`${name}不能包含表情符号`);
  return text;
}
