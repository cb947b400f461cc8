import type { RuleHit } from '../../../../contract/products/forbidden-words.ts';
import { isBlockingRuleHit } from '../../forbidden-word-texts.ts';

interface Part {
  /** Where it begins in the whole text. */
  at: number;
  text: string;
  /** The word must not or should not be used. */
  hit?: RuleHit;
}

/** A text in which the words that must not or should not be used are marked. */
export function MarkedText({ text, hits }: { text: string; hits: RuleHit[] }) {
  return partsOf(text, hits).map(({ at, text, hit }) =>
    hit ? (
      <mark key={at} data-blocking={isBlockingRuleHit(hit) || undefined}>
        {text}
      </mark>
    ) : (
      text
    ),
  );
}

function partsOf(text: string, hits: RuleHit[], begin = 0): Part[] {
  const found = hits.map(hit => ({ hit, at: text.indexOf(hit.word, begin) })).filter(({ at }) => at >= 0);
  const [first] = found.toSorted((a, b) => a.at - b.at);
  if (!first) return [{ at: begin, text: text.slice(begin) }];
  const { hit, at } = first;
  const end = at + hit.word.length;
  return [
    { at: begin, text: text.slice(begin, at) },
    { at, text: hit.word, hit },
    ...partsOf(text, hits, end),
  ];
}
