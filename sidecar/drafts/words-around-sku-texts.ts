import { count, requiredText } from '../../contract/payload.ts';
import { skuValues } from '../../contract/products/confirmed-facts.ts';
import { type LengthBudget, count as lengthOf } from '../../contract/skus/sop-sku-limits.ts';
import type { SkuCopyCandidate, SkuCopyOrder } from '../../contract/skus/texts.ts';
import { modelProposal } from '../model-answers.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';
import { wishesOf } from './wishes.ts';
import { isRepeated, wordsOf } from './words-from-facts.ts';

/** The short ones are for texts with hardly any room left. */
const PREFIXES = ['优选', '精选', '经典', '甄选', '严选', '新', '优', '精'];
const SUFFIXES = ['款', '装', '套'];
const LONGEST_WORD = 4;

/** Suggests words that are true of every SKU. There are fewer than requested when no others fit into the texts. */
export function suggestSkuCopy(
  order: SkuCopyOrder,
  sidecar: Sidecar,
): Promise<{ candidates: SkuCopyCandidate[] }> {
  findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  return modelProposal({ candidates: wordsAround(order) }, sidecar);
}

/** Words for texts that have room for them. With `onlyTold`, each of them says something about the product. */
export function wordsAround(
  order: Pick<SkuCopyOrder, 'context' | 'request'>,
  onlyTold = false,
): SkuCopyCandidate[] {
  const { context, request } = order;
  const prefixes = [...toldWords(order), ...(onlyTold ? [] : PREFIXES)];
  return candidatesAt(request.position, prefixes)
    .filter(candidate => fits(candidate, context.length_budget))
    .slice(0, count(request, 'candidate_count', 3));
}

/** What the seller has asked for, and what the facts say about the product itself: "纯棉", "磨砂". */
function toldWords({ context, request }: Pick<SkuCopyOrder, 'context' | 'request'>): string[] {
  const { facts, sku_originals: skus } = context;
  const { wanted } = wishesOf(request.requirement ?? '');
  const words = wordsOf(facts, skus).filter(({ topic }) => topic === 'feature' || topic === 'material');
  const texts = new Set([...wanted, ...words.map(({ text }) => text)]);
  const isNew = (text: string) => !skus.some(sku => isRepeated(text, skuValues(sku)));
  return [...texts].filter(text => [...text].length <= LONGEST_WORD && isNew(text));
}

function candidatesAt(position: SkuCopyOrder['request']['position'], prefixes: string[]): SkuCopyCandidate[] {
  const before = prefixes.map(prefix => ({ prefix, suffix: '' }));
  const behind = SUFFIXES.map(suffix => ({ prefix: '', suffix }));
  const around = SUFFIXES.flatMap(suffix => prefixes.map(prefix => ({ prefix, suffix })));
  if (position === 'suffix') return behind;
  // Where there is no room on both sides, a word on one of them is better than none.
  return position === 'both' ? [...around, ...before, ...behind] : before;
}

function fits({ prefix, suffix }: SkuCopyCandidate, budget: LengthBudget): boolean {
  const { method, remaining, platform_rule, platform_remaining } = budget;
  const added = prefix + suffix;
  const platformLength = platform_rule ? lengthOf(added, platform_rule.method) : 0;
  return lengthOf(added, method) <= remaining && platformLength <= (platform_remaining ?? 0);
}
