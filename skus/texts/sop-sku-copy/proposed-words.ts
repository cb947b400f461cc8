/*
 * Measures how much room the originals leave, asks the model for words, and filters the answer.
 * Each candidate is tried on all SKUs with `applyPrefixSuffixRows`, which the preview uses too, so
 * both build texts the same way. Everything that can be refused from the draft alone is refused
 * before the long call. The candidates are only returned, not written to the draft.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import type { Draft } from '../../../contract/listings/drafts.ts';
import { isRecord } from '../../../contract/payload.ts';
import { originalValues } from '../../../contract/skus/original-texts.ts';
import { budget, report, values } from '../../../contract/skus/sop-sku-limits.ts';
import type { SkuCopyCandidate, SkuCopyCandidates, SkuCopyOrder } from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { CopiedProduct } from './index.ts';
import { applyPrefixSuffixRows } from './prefix-and-suffix.ts';
import { followDraft } from './typed-originals.ts';

/** Asks a model. This can take minutes. */
type AskModel = (
  type: 'builder.sop_sku_copy',
  order: SkuCopyOrder,
) => Promise<{ candidates: SkuCopyCandidate[] }>;

/** Asks a model for words around the originals, and keeps those that fit every SKU. The draft may change meanwhile. */
export async function proposeWords(
  invoke: AskModel,
  job: CopiedProduct,
  draft: Pick<Draft, 'id' | 'revision' | 'form'>,
  payload: Payload,
): Promise<SkuCopyCandidates> {
  followDraft(job, draft);
  const { name = '', facts = [], direction = '' } = job.preparation;
  const { id, revision, form } = draft;
  const request = (isRecord(payload.request) ? payload.request : {}) as unknown as SkuCopyOrder['request'];
  const originals = originalValues(job.preparation, form);
  // A SKU without a recorded original counts with its present text, so that the budget covers it
  // as well.
  const sku_originals = values(form).map(row => originals[row.id] ?? row);
  const length_budget = budget(form, sku_originals, request.dimension);
  const { dimension, remaining, platform_remaining } = length_budget;
  // Fields that a candidate lacks become empty words. The rows are read anew for each candidate,
  // because `applyPrefixSuffixRows` writes into the ones it gets.
  const fits = (candidate: object) => {
    const rule = { dimension, prefix: '', suffix: '', conditions: '', ...candidate };
    // A candidate that makes the rules throw just drops out, instead of failing the whole answer.
    try {
      return report(form, applyPrefixSuffixRows(values(form), originals, [rule])).can_apply;
    } catch {
      return false;
    }
  };
  // `fits({})` tries empty words, that is, the originals alone. If even they fail, there is no
  // point in asking.
  if ([remaining, platform_remaining].includes(0) || !fits({}))
    throw refuse('有规格文字已达到长度上限，或含有不允许的内容。请先修改它，再生成文案');

  const confirmed = facts.filter(({ status }) => status === 'confirmed');
  const context = { name, facts: confirmed, direction, sku_originals, length_budget };
  const reply = await invoke('builder.sop_sku_copy', { id, revision, context, request });
  // Of five candidates with two too long, three are returned. Only when none is left is the answer
  // refused.
  const candidates = reply.candidates.filter(fits);
  if (candidates.length === 0) throw refuse('生成的文案都超出规格文字的长度限制，请重新生成');
  return { ...reply, candidates, length_budget };
}
