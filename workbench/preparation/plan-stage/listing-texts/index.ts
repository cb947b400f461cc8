import type { AnswerTo } from '../../../../contract/commands/on-products.ts';
import type { CopyInfo } from '../../../../contract/products/listing-texts.ts';
import { trimmed } from '../../../../contract/readiness/draft-parts.ts';
import { NOT_UNDERSTOOD } from '../../../../contract/recognized-messages.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { copyInfo } from '../../../plan/sop-product-plan/index.ts';
import { type Action, ask, change, look, type Step } from '../../work.ts';
import { adoptCandidate, adoptOwnText, adoptRecommended } from './adopt.ts';
import { keepCandidates, proposeCopy } from './proposals.ts';

export { copyBulk } from './several-at-once.ts';

const readCopyInfo: Step<CopyInfo> = async ({ job, draft }) => copyInfo(job.preparation, draft.form);

export const copyStatus = look(readCopyInfo);

/** The answer is paid for, and only offered. So the seller gets it also when the product has changed meanwhile. */
const proposeTexts = ask(proposeCopy, keepCandidates, 'editable');

/** What the seller can do with one of a listing's texts. */
const OPERATIONS = new Map<string, Action<AnswerTo<'plan_copy_skill'>>>([
  ['status', copyStatus],
  ['generate', proposeTexts],
  ['rerun', proposeTexts],
  ['adopt', change(adoptCandidate)],
  ['manual', change(adoptOwnText)],
  ['restore', change(adoptRecommended)],
]);

export const copySkill: Action<AnswerTo<'plan_copy_skill'>> = async (services, id, body) => {
  const act = OPERATIONS.get(trimmed(body.operation) || 'generate');
  if (!act) throw refuse(NOT_UNDERSTOOD, 400);
  return act(services, id, body);
};
