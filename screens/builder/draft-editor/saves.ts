import type { Draft, DraftForm } from '../../../contract/listings/drafts.ts';
import { DRAFT_LOCKED, REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { same, withBothChanges } from '../../kit/merge-changes.ts';
import { SAVE_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { forgetEdits } from './lost-edits.ts';
import { type FactStore, hasUnsavedEdits } from './state.ts';

const AUTOSAVE_MS = 500;

export interface Saves {
  /** Saves when the seller has made no edit for half a second. */
  saveSoon(): void;
  /** Saves the unsaved edits after all earlier saves. Throws when that fails. */
  save(): Promise<void>;
  /** Sends no more saves, because the seller leaves without saving. */
  stop(): void;
}

/** The saves of one draft. The saves of another draft don't wait for them. */
interface Queue {
  id: string;
  last: Promise<unknown>;
  /** The form that is being sent, and the save that sends it. */
  sending?: { form: DraftForm; turn: Promise<void> };
  /** The forms that were sent since the last answer. Each of them may have been stored. */
  unanswered: DraftForm[];
}

/** Sends one save after another, each with the newest revision. */
export function createSaves(store: FactStore): Saves {
  let queue: Queue = { id: '', last: Promise.resolve(), unanswered: [] };
  let autosave: ReturnType<typeof setTimeout> | undefined;
  let stopped = false;

  function save(): Promise<void> {
    clearTimeout(autosave);
    const { draft } = store.facts();
    const id = draft?.id ?? '';
    if (queue.id !== id) queue = { id, last: Promise.resolve(), unanswered: [] };
    // This form is being sent already.
    if (queue.sending && queue.sending.form === draft?.form) return queue.sending.turn;
    const own = queue;
    const turn: Promise<void> = queue.last.then(async () => {
      const { draft } = store.facts();
      if (draft?.id === id) own.sending = { form: draft.form, turn };
      try {
        await saveNow(id);
      } finally {
        own.sending = undefined;
      }
    });
    queue.last = turn.catch(() => {});
    return turn;
  }

  async function saveNow(id: string): Promise<void> {
    const { draft } = store.facts();
    if (stopped || draft?.id !== id || draft.state !== 'editing' || !hasUnsavedEdits(store.facts())) return;
    store.change({ saving: true });
    try {
      await send(draft);
    } catch (failure) {
      if (store.facts().draft?.id === id) store.change({ saveFailure: userErrorText(failure) });
      throw failure;
    } finally {
      if (store.facts().draft?.id === id) store.change({ saving: false });
    }
  }

  async function send({ id, revision, form }: Draft): Promise<void> {
    queue.unanswered.push(form);
    try {
      const answer = await saved({ id, revision, form });
      const { draft } = store.facts();
      // Meanwhile the seller may have opened another draft, or this one was read again.
      if (draft?.id !== id || draft.revision !== revision) return;
      queue.unanswered = [];
      store.change({ draft: { ...draft, revision: answer.revision }, storedForm: form, saveFailure: '' });
      if (!stopped && !hasUnsavedEdits(store.facts())) forgetEdits(id);
    } catch (failure) {
      const reason = failureText(failure);
      if (reason.includes(DRAFT_LOCKED)) return showLocked(id);
      if (stopped || !reason.includes(REVISION_CONFLICT)) throw failure;
      const draft = await catchUp(id, revision);
      if (!draft) throw failure;
      await send(draft);
    }
  }

  /** When only the answer was lost, the stored draft takes its place. */
  async function saved(sent: Pick<Draft, 'id' | 'revision' | 'form'>): Promise<Pick<Draft, 'revision'>> {
    try {
      return await invokeInBackground('builder.save', sent, SAVE_LIMIT);
    } catch (failure) {
      if (stopped || !leavesDoubt(failureText(failure))) throw failure;
      const { id, revision, form } = sent;
      const stored = await invokeInBackground('builder.get', { id }, SAVE_LIMIT).catch(() => null);
      // With another revision, somebody else has changed the draft, too.
      if (stored?.revision !== revision + 1 || !same(stored.form, form)) throw failure;
      return stored;
    }
  }

  /** The product was created, but its answer was lost. Now the draft can't be changed any more. */
  async function showLocked(id: string): Promise<void> {
    const stored = await invokeInBackground('builder.get', { id }, SAVE_LIMIT);
    if (store.facts().draft?.id !== id) return;
    forgetEdits(id);
    store.change({
      draft: stored,
      storedForm: stored.form,
      undoForm: null,
      saveFailure: '',
      error: '商品记录已经创建，资料不能再改；刚才的修改没有保存。',
    });
  }

  /**
   * The stored draft has a newer revision. When its form was sent by this page, only the answer was lost, and the new
   * edits can be saved. Otherwise somebody else has changed the draft, such as the studio whose images have come. That
   * stays beside the seller's edits. When both have changed the same value: answers null, and the seller decides.
   */
  async function catchUp(id: string, revision: number): Promise<Draft | null> {
    const stored = await invokeInBackground('builder.get', { id }, SAVE_LIMIT);
    const { draft, storedForm, undoForm } = store.facts();
    if (draft?.id !== id || stored.revision === revision || stored.state !== 'editing') return null;
    const ours = [storedForm, ...queue.unanswered].some(form => form && same(form, stored.form));
    const form = ours ? draft.form : storedForm && withBothChanges(draft.form, stored.form, storedForm);
    if (!form) return null;
    const caughtUp: Draft = { ...stored, form };
    // The earlier form doesn't have the other changes.
    store.change({ draft: caughtUp, storedForm: stored.form, undoForm: ours ? undoForm : null });
    return caughtUp;
  }

  return {
    save,
    stop() {
      clearTimeout(autosave);
      stopped = true;
    },
    saveSoon() {
      clearTimeout(autosave);
      // The save shows its own failure.
      autosave = setTimeout(() => save().catch(() => {}), AUTOSAVE_MS);
    },
  };
}
