import type { Draft, DraftForm } from '../../../contract/drafts.ts';
import { DRAFT_LOCKED, REVISION_CONFLICT } from '../../../contract/phrases.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { SAVE_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { forgetEdits, same } from './lost-edits.ts';
import { type FactStore, hasUnsavedEdits } from './state.ts';

const AUTOSAVE_MS = 500;

export interface Saves {
  /** Saves once the seller has stopped editing for a moment. */
  saveSoon(): void;
  /** Saves what is unsaved when its turn comes. Fails when that did not succeed. */
  save(): Promise<void>;
  /** Sends nothing any more: the seller goes without saving. */
  stop(): void;
}

/** The saves of one draft. Those of another don't wait for them. */
interface Queue {
  id: string;
  last: Promise<unknown>;
  /** The form that is being sent, and the save that sends it. */
  sending?: { form: DraftForm; turn: Promise<void> };
  /** Forms that were sent since the last answer. Any of them may have been stored. */
  unanswered: DraftForm[];
}

/** Saves the draft, one save after another, each with the revision that is known when its turn comes. */
export function createSaves(store: FactStore): Saves {
  let queue: Queue = { id: '', last: Promise.resolve(), unanswered: [] };
  let autosave: ReturnType<typeof setTimeout> | undefined;
  let stopped = false;

  function save(): Promise<void> {
    clearTimeout(autosave);
    const { draft } = store.facts();
    const id = draft?.id ?? '';
    if (queue.id !== id) queue = { id, last: Promise.resolve(), unanswered: [] };
    // What is on its way already need not be sent again.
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
      const answer = await invokeInBackground('builder.save', { id, revision, form }, SAVE_LIMIT);
      const { draft } = store.facts();
      // Meanwhile another draft may have been opened, or this one read anew.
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

  /** The product was created, and the answer to that was lost: the draft can't take these edits any more. */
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
   * The stored draft has moved on. When its form is one that came from here, only an answer was lost, and the edits
   * can follow. Anything else is somebody else's work: answers null, and the seller decides.
   */
  async function catchUp(id: string, revision: number): Promise<Draft | null> {
    const stored = await invokeInBackground('builder.get', { id }, SAVE_LIMIT);
    const { draft, storedForm } = store.facts();
    const ours = [storedForm, ...queue.unanswered].some(form => form && same(form, stored.form));
    if (draft?.id !== id || !ours || stored.revision === revision || stored.state !== 'editing') return null;
    const caughtUp = { ...stored, form: draft.form };
    store.change({ draft: caughtUp, storedForm: stored.form });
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
      // The save tells of its failure itself.
      autosave = setTimeout(() => save().catch(() => {}), AUTOSAVE_MS);
    },
  };
}
