import type { Draft } from '../../../contract/drafts.ts';
import { DRAFT_GONE, SETUP_REQUIRED_PHRASE } from '../../../contract/phrases.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { readStored, writeStored } from '../../kit/storage.ts';
import { SELECTED_DRAFT } from '../../kit/task-handoff.ts';
import { failureText } from '../../kit/ui-report.ts';
import { findLostEdits, keepEdits } from './lost-edits.ts';
import { type FactStore, hasUnsavedEdits } from './state.ts';

/** Reads drafts and stores from the sidecar and shows them. */
export function createReads({ facts, change }: FactStore) {
  return { accept, read, reread, create, readRecords, readStores };

  async function readRecords(): Promise<void> {
    try {
      const records = await invokeInBackground('builder.list');
      change({ records, recordsFailure: '' });
      const { draft } = facts();
      if (draft && !records.some(({ id }) => id === draft.id)) await reread(draft);
    } catch (failure) {
      const reason = userErrorText(failure);
      const { records, draft, error } = facts();
      // Where there is nothing else to show, the reason stands in the middle of the page.
      change({ recordsFailure: reason, error: records || draft ? reason : error });
    }
  }

  /** The open draft was deleted elsewhere. Its content exists only on the page now. */
  function showGone(): void {
    const { draft } = facts();
    if (!draft) return;
    change({ storedForm: null, saveFailure: DRAFT_GONE, message: null });
    keepEdits(draft, null);
  }

  async function readStores(stores = invokeInBackground('stores.list')): Promise<void> {
    try {
      change({ stores: await stores });
    } catch (failure) {
      const needsSetup = failureText(failure).includes(SETUP_REQUIRED_PHRASE);
      change({ error: needsSetup ? SETUP_REQUIRED_PHRASE : '店铺列表没有读取成功，请刷新店铺列表' });
    }
  }

  async function read(id: string): Promise<void> {
    try {
      accept(await invokeInBackground('builder.get', { id }));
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
      if (stored.revision !== draft.revision || stored.state !== draft.state) accept(stored);
    } catch (failure) {
      if (isGone(failure) && facts().draft?.id === id) showGone();
    }
  }

  function create(copy_id: string): Promise<Draft> {
    const unanswered = '没有收到结果，新商品可能已经建好，请先在填写记录中查看';
    return invokeInBackground('builder.create', { copy_id }, { unanswered });
  }

  function accept(draft: Draft): void {
    const { draft: open, saving, message, lostEdits } = facts();
    const same = open?.id === draft.id;
    change({
      draft,
      storedForm: draft.form,
      deleted: false,
      saving: same && saving,
      saveFailure: '',
      check: draft.last_check ?? null,
      message: same ? message : null,
      undoForm: same && hasUnsavedEdits(facts()) ? open.form : null,
      lostEdits: same && draft.state === 'editing' ? lostEdits : findLostEdits(draft),
    });
    if (facts().pageOpen) writeStored(SELECTED_DRAFT, draft.id);
  }
}

export function isGone(failure: unknown): boolean {
  return failureText(failure).includes(DRAFT_GONE);
}
