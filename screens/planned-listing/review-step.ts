import { type Draft, type DraftCheck, targetStores } from '../../contract/listings/drafts.ts';
import { type CheckIssue, isFault } from '../../contract/readiness/index.ts';
import { type EditorState, everyWarning } from '../builder/draft-editor/index.ts';
import { type ListingStep, nextStep } from './steps-before-publishing.ts';

interface Review extends Pick<EditorState, 'check' | 'checkCurrent'> {
  draft: Draft;
  /** Why the last automatic check has failed. */
  checkFailure: string;
}

/** What the automatic check has found beside the fields. Other steps name those. */
export function reviewStep(
  { draft, check, checkCurrent, checkFailure }: Review,
  hints: CheckIssue[],
  /** What comes before. */
  steps: ListingStep[],
): ListingStep {
  const step = { key: 'review', name: '资料审核' } as const;
  const isPrepared = !nextStep(steps);
  const lacksImages = steps.every(({ key, state }) => (key === 'images') !== (state === 'done'));
  const later = { ...step, state: 'later', text: lacksImages ? '图片完成后审核' : '准备后自动审核' } as const;
  if (targetStores(draft.form).length === 0) return later;
  if (checkFailure) return { ...step, state: 'open', text: '没有完成', need: checkFailure };
  if (!check || !checkCurrent) return isPrepared ? { ...step, state: 'working', text: '正在审核…' } : later;
  const others = hints.filter(hint => isFault(hint) && hint.target === 'formal');
  if (others.length > 0) {
    const need = others.map(({ message }) => withAdvice(message, check)).join('；');
    return { ...step, state: 'open', text: `${others.length} 处要处理`, need };
  }
  // A result that the preparation changes would only be taken back.
  if (check.errors.length > 0 || !isPrepared) return later;
  const warnings = everyWarning(check);
  if (warnings.length === 0) return { ...step, state: 'done', text: `${check.store_count} 家店铺通过` };
  return { ...step, state: 'warned', text: `${warnings.length} 条预警`, need: warnings.join('；') };
}

/** The check may know what settles an error. */
function withAdvice(error: string, { store_reviews }: DraftCheck): string {
  const found = store_reviews.flatMap(({ blocking_items }) => blocking_items);
  const { suggestion } = found.find(({ reason }) => error.includes(reason)) ?? {};
  return [error, suggestion].filter(Boolean).join('；');
}
