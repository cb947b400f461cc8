import type { Draft, DraftCheck } from '../../../contract/drafts.ts';
import type { Ask } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { STEP_LIMIT } from '../../kit/time-limit.ts';
import { approveWarnings } from './questions.ts';
import { type FactStore, hasUnsavedEdits, openedDraft } from './state.ts';

/** A check may take long. */
const CHECK_LIMIT = {
  ...STEP_LIMIT,
  unanswered: '软件没有回应，检查没有完成。请再检查一次。',
};

/** Checks the open draft, and asks the seller to approve its warnings. */
export function createCheck(
  { facts, change, signature }: FactStore,
  ask: Ask,
  accept: (draft: Draft) => void,
) {
  return () => check();

  /** The seller approves only the warnings that they have seen. When the draft has changed meanwhile, this fails. */
  async function check(approvedWarnings?: string[]): Promise<DraftCheck> {
    const { id, revision } = openedDraft(facts());
    const approved = approvedWarnings !== undefined;
    const approvals = { approve_duplicates: approved, approve_low_prices: approved };
    let checkedSignature = signature();
    const result = await invokeInBackground('builder.check', { id, ...approvals }, CHECK_LIMIT);
    const stored = await invokeInBackground('builder.get', { id });
    if (stored.revision !== revision) {
      accept(stored);
      throw new Error('资料在检查期间有改动，已读取最新内容，请重新检查');
    }
    if (!hasUnsavedEdits(facts())) {
      // The check fills in missing SKU codes.
      change({ draft: stored, storedForm: stored.form });
      checkedSignature = signature();
    }
    const warnings = approvedWarnings ?? result.warnings;
    change({ check: { ...result, warnings }, checkedSignature });
    // With errors, the draft can't be created anyway, so there is nothing to approve.
    if (!result.requires_confirmation || approved || result.errors.length > 0) return result;
    return (await ask(approveWarnings(warnings))) && facts().pageOpen ? check(warnings) : result;
  }
}
