import { Input } from 'antd';
import type { ReactNode } from 'react';
import type { SkuCopyRuleDraft, WordsPosition } from '../../../contract/skus/texts.ts';
import { useTypedText } from '../../kit/typed-text.ts';
import { atPosition, type LongestText, longestText, type WordedProduct } from './words.ts';

interface Props {
  /** Part of the names of the fields. */
  name: string;
  rule: SkuCopyRuleDraft;
  product: WordedProduct;
  /** Where there can be words. */
  position?: WordsPosition;
  closed: boolean;
  change(words: { prefix: string } | { suffix: string }): void;
  /** What is done with the words. */
  children: ReactNode;
}

const LONGEST_WORDS = 80;
const PAUSE_MS = 400;

/** The words before and after the original text, and how long the longest text becomes with them. */
export function WordsFields({ name, rule, product, position = 'both', closed, change, children }: Props) {
  const words = atPosition(rule, position);
  const prefix = useTypedText({ value: words.prefix, send: prefix => change({ prefix }), pauseMs: PAUSE_MS });
  const suffix = useTypedText({ value: words.suffix, send: suffix => change({ suffix }), pauseMs: PAUSE_MS });
  const longest = longestText(words, product);
  return (
    <>
      <Input
        {...prefix}
        aria-label={`${name}前缀`}
        placeholder="前缀"
        maxLength={LONGEST_WORDS}
        disabled={closed || position === 'suffix'}
      />
      <span>【原规格】</span>
      <Input
        {...suffix}
        aria-label={`${name}后缀`}
        placeholder="后缀"
        maxLength={LONGEST_WORDS}
        disabled={closed || position === 'prefix'}
      />
      {children}
      {longest && (
        <span>
          最长 <TextLength {...longest} />
        </span>
      )}
    </>
  );
}

/** Such as "12/30 字". */
export function TextLength({ used, max, evidence, allowed }: LongestText) {
  const over = used > max;
  return (
    <span className="sku-copy-length" data-over={over || !allowed || undefined} title={evidence}>
      {used}/{max} 字{evidence && '（平台）'}
      {over ? '，太长' : !allowed && '，含禁止内容'}
    </span>
  );
}
