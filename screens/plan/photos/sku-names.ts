import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';

/** In characters. Fewer are no help, and often belong to the word before or after them. */
const SHORTEST_SHARED = 3;

/**
 * The names of SKUs without what all of them share: below a small picture, there is no room for it, and names that were cut
 * at their end would look the same.
 */
export function distinctNames(
  skus: readonly Pick<DraftSku, 'id' | 'value1' | 'value2'>[],
): Map<string, string> {
  const words = skus.map(sku => skuLabel(sku).split(/\s+(?:\/\s+)?/));
  const isShared = (word: string) => words.length > 1 && words.every(others => others.includes(word));
  const own = words.map(all => all.filter(word => !isShared(word)));
  const ends = Array.from({ length: Math.max(0, ...own.map(({ length }) => length)) }, (_, place) =>
    sharedEnds([...new Set(own.flatMap(all => all[place] ?? []))]),
  );
  return new Map(
    skus.map((sku, index) => {
      const name = own[index]?.map((word, place) =>
        word.slice(ends[place]?.start, word.length - (ends[place]?.end ?? 0)),
      );
      return [sku.id, name?.join(' ') || skuLabel(sku)];
    }),
  );
}

/** How many characters these words have in common at their start and their end. Numbers stay whole, with their unit. */
function sharedEnds(words: string[]): { start: number; end: number } {
  const [first = '', ...others] = words;
  if (others.length === 0) return { start: 0, end: 0 };
  const shortest = Math.min(...words.map(({ length }) => length));
  const isCut = (index: number) =>
    words.some(word => /^(?:[\d.].|\w\w)$/.test(word.slice(index - 1, index + 1)));
  let start = 0;
  while (start < shortest - 1 && others.every(word => word[start] === first[start])) start += 1;
  while (start > 0 && isCut(start)) start -= 1;
  if (start < SHORTEST_SHARED) start = 0;

  let end = 0;
  while (end < shortest - start - 1 && others.every(word => word.at(-1 - end) === first.at(-1 - end)))
    end += 1;
  while (end > 0 && words.some(word => /[\w.]/.test(word.at(-1 - end) ?? ''))) end -= 1;
  return { start, end: end < SHORTEST_SHARED ? 0 : end };
}
