import type { Draft, DraftSummary, DraftWithImages } from '../../../contract/listings/drafts.ts';
import { DRAFT_GONE, SETUP_REQUIRED_PHRASE } from '../../../contract/recognized-messages.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { keepEqual } from '../../kit/keep-equal.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import { readStored, writeStored } from '../../kit/storage.ts';
import { SELECTED_DRAFT } from '../../kit/task-handoff.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { knownPublication } from '../draft-standing.ts';
import { isUntouched, usualTarget } from '../usual-stores-and-day.ts';
import { findLostEdits, keepEdits } from './lost-edits.ts';
import { type FactStore, type FormPatch, hasUnsavedEdits } from './state.ts';

/** Reads drafts and stores from the sidecar and shows them. `begin` fills in what a new listing begins with. */
export function createReads({ facts, change }: FactStore, begin: (target: FormPatch) => void) {
  const listReads = onlyNewest();
  return { accept, open, read, reread, create, createEmpty, readRecords, readStores };

  async function readRecords(): Promise<void> {
    const isNewest = listReads.begin();
    try {
      const records = await invokeInBackground('builder.list', {}, READ_LIMIT);
      if (!isNewest()) return;
      change({ records, recordsFailure: '' });
      const { draft } = facts();
      if (draft && !records.some(({ id }) => id === draft.id)) await reread(draft);
    } catch (failure) {
      if (isNewest()) change({ recordsFailure: userErrorText(failure) });
    }
  }

  /** The open draft was deleted elsewhere. Its content exists only on the page now. */
  function showGone(): void {
    const { draft } = facts();
    if (!draft) return;
    change({ storedForm: null, saveFailure: DRAFT_GONE, message: null });
    keepEdits(draft, null);
  }

  /** Answers whether there is a new list. One read at a time: an older answer never replaces a newer one. */
  async function readStores(send: () => Promise<StoreRecord[]>): Promise<boolean> {
    if (facts().readingStores) return false;
    change({ readingStores: true });
    try {
      change({ stores: await send(), storesFailure: '' });
      return true;
    } catch (failure) {
      const needsSetup = failureText(failure).includes(SETUP_REQUIRED_PHRASE);
      change({ storesFailure: needsSetup ? SETUP_REQUIRED_PHRASE : userErrorText(failure) });
      return false;
    } finally {
      change({ readingStores: false });
    }
  }

  /** Opens a draft, unless the seller has opened another one before the answer comes. */
  async function open(id: string): Promise<void> {
    const opening = { id, failure: '' };
    const isWanted = () => facts().opening === opening;
    change({ opening });
    try {
      const draft = await get(id);
      if (isWanted()) accept(draft);
      if (isWanted()) change({ opening: null });
    } catch (failure) {
      if (!isWanted()) return;
      const reason = userErrorText(failure);
      // Another attempt can't help when the draft is gone.
      change(isGone(failure) ? { opening: null, error: reason } : { opening: { id, failure: reason } });
    }
  }

  async function read(id: string): Promise<void> {
    accept(await get(id));
  }

  async function get(id: string): Promise<Draft> {
    try {
      return await invokeInBackground('builder.get', { id }, READ_LIMIT);
    } catch (failure) {
      // Don't open it next time.
      if (isGone(failure) && readStored(SELECTED_DRAFT) === id) writeStored(SELECTED_DRAFT, null);
      throw failure;
    }
  }

  /** After a failure: shows the stored draft if it has changed, or says that it is gone. */
  async function reread({ id }: Draft): Promise<void> {
    try {
      const stored = await invokeInBackground('builder.get', { id });
      const { draft } = facts();
      if (draft?.id !== id || hasUnsavedEdits(facts())) return;
      const next = keepEqual(draft, withPublication(stored, draft));
      if (
        next.revision !== draft.revision ||
        next.state !== draft.state ||
        next.publication !== draft.publication
      )
        accept(next);
    } catch (failure) {
      if (isGone(failure) && facts().draft?.id === id) showGone();
    }
  }

  function create(copy_id: string): Promise<Draft> {
    const unanswered = '结果未知：新商品可能已经建好，请先在填写记录里找一找';
    return invokeInBackground('builder.create', { copy_id }, { unanswered });
  }

  async function createEmpty(): Promise<void> {
    const known = facts().records ?? [];
    const [draft, target] = await Promise.all([
      create('').catch(failure => findCreated(known, failure)),
      usualTarget(),
    ]);
    accept(draft);
    begin(target);
  }

  /** When only the answer was lost, the list has one more draft, which is still empty. */
  async function findCreated(known: DraftSummary[], failure: unknown): Promise<Draft> {
    if (!leavesDoubt(failureText(failure))) throw failure;
    const records = await invokeInBackground('builder.list', {}, READ_LIMIT).catch(() => known);
    const [added, ...others] = records.filter(({ id }) => known.every(record => record.id !== id));
    const draft = added && others.length === 0 && (await get(added.id).catch(() => null));
    if (!draft || !isUntouched(draft)) throw failure;
    return draft;
  }

  function accept({ left_out = [], ...draft }: DraftWithImages): void {
    const { draft: open, opening, saving, message, leftOut, lostEdits, undoForm } = facts();
    const same = open?.id === draft.id;
    // Only something else has changed, such as the images.
    const sameForm = same && draft.form === open.form;
    change({
      draft: withPublication(draft, same ? open : undefined),
      // Another draft may be under way while the open one is read again.
      opening: same ? opening : null,
      storedForm: draft.form,
      deleted: false,
      saving: same && saving,
      saveFailure: '',
      check: draft.last_check ?? null,
      message: same ? message : null,
      leftOut: [...new Set([...(same ? leftOut : []), ...left_out])],
      undoForm: sameForm ? undoForm : same && hasUnsavedEdits(facts()) ? open.form : null,
      lostEdits: same && draft.state === 'editing' ? lostEdits : findLostEdits(draft),
    });
    if (facts().pageOpen) writeStored(SELECTED_DRAFT, draft.id);
  }
}

/** Only `builder.get` answers how far the stores are. What is known stays until it does. */
function withPublication(draft: Draft, open?: Draft): Draft {
  const publication = knownPublication(draft) ?? open?.publication;
  return publication || draft.publication ? { ...draft, publication } : draft;
}

/** Whether the draft is gone, when the answer to its deletion was lost. */
export function isDeleted(id: string): Promise<boolean> {
  return invokeInBackground('builder.get', { id }).then(() => false, isGone);
}

export function isGone(failure: unknown): boolean {
  return failureText(failure).includes(DRAFT_GONE);
}
