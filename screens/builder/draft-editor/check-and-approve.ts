import type { Draft, DraftCheck } from '../../../contract/listings/drafts.ts';
import type { Ask } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { STEP_LIMIT } from '../../kit/time-limit.ts';
import { approveWarnings } from './questions.ts';
import { type FactStore, openedDraft } from './state.ts';

/** A check may take long. */
const CHECK_LIMIT = {
  ...STEP_LIMIT,
  unanswered: '软件没有回应，检查没有完成。请再试一次。',
};

export interface Approval {
  /**
   * The seller approves every warning, also those that the check itself doesn't ask about. As long as neither the draft nor
   * its warnings change, they are asked only once.
   */
  ofEveryWarning?: boolean;
}

const CHANGED = '资料在检查期间有改动，已读取最新内容，请重新检查';

/** Checks the open draft, with or without questions to the seller. */
export function createCheck(
  { facts, change, signature }: FactStore,
  ask: Ask,
  accept: (draft: Draft) => void,
) {
  let lastApproval = '';

  return {
    checkQuietly: () => check(),

    async checkWithApproval({ ofEveryWarning = false }: Approval = {}): Promise<DraftCheck> {
      const result = await check();
      const warnings = ofEveryWarning ? everyWarning(result) : result.warnings;
      const isOpen = result.requires_confirmation || (ofEveryWarning && warnings.length > 0);
      // With errors, the draft can't be created anyway, so there is nothing to approve.
      if (!isOpen || result.errors.length > 0) return result;
      const { id, revision, form } = openedDraft(facts());
      const approval = ofEveryWarning && JSON.stringify([id, revision, form, warnings]);
      const agreed = approval === lastApproval || (await ask(approveWarnings(warnings)));
      if (!agreed || !facts().pageOpen) return { ...result, requires_confirmation: true };
      if (approval) lastApproval = approval;
      return result.requires_confirmation ? check(result.warnings) : result;
    },
  };

  /** The seller approves only the warnings that they have seen. When the draft has changed meanwhile, this fails. */
  async function check(approvedWarnings?: string[]): Promise<DraftCheck> {
    const open = openedDraft(facts());
    const { id, revision } = open;
    const approved = approvedWarnings !== undefined;
    const approvals = { approve_duplicates: approved, approve_low_prices: approved };
    let checkedSignature = signature();
    const result = await invokeInBackground('builder.check', { id, ...approvals }, CHECK_LIMIT);
    const stored = await invokeInBackground('builder.get', { id });
    // Nothing that the seller has typed meanwhile is replaced.
    const isUntouched = facts().draft === open;
    if (stored.revision !== revision) {
      if (isUntouched) accept(stored);
      throw new Error(CHANGED);
    }
    if (isUntouched) {
      // The check fills in missing SKU codes.
      change({ draft: stored, storedForm: stored.form });
      checkedSignature = signature();
    }
    const checked = { ...result, warnings: approvedWarnings ?? result.warnings };
    change({ check: checked, checkedSignature });
    return checked;
  }
}

/** What was found for single stores, and what was found for all of them. No text is in it twice. */
export function everyWarning({ store_reviews, warnings }: DraftCheck): string[] {
  const found = store_reviews.flatMap(({ store_name, warnings }) =>
    warnings.map(({ affected_field, reason }) => ({ store_name, text: `${affected_field}：${reason}` })),
  );
  const isForAll = (text: string, same: typeof found) =>
    same.length === store_reviews.length || same.every(({ store_name }) => text.includes(store_name));
  const ofStores = [...Map.groupBy(found, ({ text }) => text)].map(([text, same]) =>
    isForAll(text, same) ? text : `${same.map(({ store_name }) => store_name).join('、')} · ${text}`,
  );
  return [...ofStores, ...warnings.filter(warning => !ofStores.some(text => text.includes(warning)))];
}
