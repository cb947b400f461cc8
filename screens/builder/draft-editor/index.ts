import {
  type Draft,
  type DraftCheck,
  type DraftForm,
  type DraftWithImages,
  formForCopy,
} from '../../../contract/listings/drafts.ts';
import type { AttributeState } from '../../../contract/readiness/index.ts';
import { DRAFT_GONE, REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import type { Ask } from '../../kit/actions/index.ts';
import { cachedCommandResult } from '../../kit/cache.ts';
import { invokeInBackground } from '../../kit/command.ts';
import type { Followed } from '../../kit/followed-state.ts';
import { readStored, writeStored } from '../../kit/storage.ts';
import { SELECTED_DRAFT } from '../../kit/task-handoff.ts';
import { LEAVE_LIMIT, SERVICE_READ_LIMIT, withTimeLimit } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { isTypingTaken, mayLeaveTyping, settleTyping } from '../../kit/unsaved-texts.ts';
import { type Approval, createCheck } from './check-and-approve.ts';
import { fieldsChangedSince, forgetEdits, forgetOffer, keepEdits, withLostEdits } from './lost-edits.ts';
import { COPY_STORED, DELETE_DRAFT, LEAVE_DELETED, LEAVE_UNSAVED, replaceNewer } from './questions.ts';
import { createReads, isDeleted, isGone } from './reads.ts';
import { createActionRunner } from './run-action.ts';
import { createSaves } from './saves.ts';
import {
  type ChangeForm,
  createFactStore,
  type EditorState,
  type FormPatch,
  hasUnsavedEdits,
  NO_DRAFT,
  openedDraft,
  patchedForm,
} from './state.ts';

export { CREATE_TASK, checkOutcome, JOIN_LIST, KEEP_AS_TASK, PUBLISH, SAVE_FORM } from './action-messages.ts';
export { everyWarning } from './check-and-approve.ts';
export {
  type BuilderStatusMessage,
  type ChangeForm,
  type EditorState,
  eachSku,
  type FormPatch,
  patchedForm,
} from './state.ts';

/**
 * Saves the draft and then runs an action. Only one runs at a time, and none while a refused text stands on the page: the
 * fields are closed meanwhile. With a label, the page shows how it ended; without one, only a failure. Never throws: the
 * result is undefined when the action failed or didn't run.
 */
export type RunAction = <R>(
  task: (draft: Draft) => R | Promise<R>,
  label?: string,
) => Promise<Awaited<R> | undefined>;

/** Holds the listing draft that the seller fills in. Saves it, runs actions on it, and loses no edits when they leave. */
export interface DraftEditor extends Followed<EditorState> {
  /** Reads the list of drafts, the stores, and this draft or the one that was open last. */
  start(id?: string): Promise<void>;
  /** Called when the page closes. Saves the last edits. */
  end(): void;
  /** False after the page was left. A running action must then open no page and write nothing for other pages. */
  isPageOpen(): boolean;
  /** Whether there are edits that are not saved, including text that is still being typed. */
  hasUnsavedEdits(): boolean;
  /** Saves, and asks the seller when that fails. Answers whether they leave the page. */
  mayLeave(): Promise<boolean>;

  openDraft(id: string): Promise<void>;
  /** Creates an empty draft for the usual stores, or a copy of the open one, and opens it. */
  createDraft(content: 'empty' | 'copy'): Promise<void>;
  /** Asks the seller first. */
  deleteDraft(): Promise<void>;
  /** Reads the stores again from Feishu. Answers whether that worked. */
  refreshStores(): Promise<boolean>;
  /** Reads the stores that are kept on this computer. */
  readStores(): Promise<boolean>;
  refreshRecords(): Promise<void>;

  editBuilderForm: ChangeForm;
  /** The same for a change of many fields at once. The seller can undo it until the next edit. */
  applyWithUndo: ChangeForm;
  /** The same for what the page fills in by itself. The seller can still undo what they could undo before. */
  fillIn: ChangeForm;
  undo(): void;
  /** Shows the draft that a command has answered. `undo` restores unsaved edits that it doesn't have. */
  acceptBuilderItem(draft: DraftWithImages): void;
  /** The seller has read which files aren't in the draft, or chooses all of them anew. */
  forgetLeftOut(): void;
  saveBuilderItem(): Promise<void>;
  /** Shows what others have changed in the stored draft, unless there are unsaved edits. */
  followStored(): Promise<void>;
  /** After a failed save: shows the stored draft. `undo` restores the seller's own edits. */
  showStored(): Promise<void>;
  /** When the draft was deleted elsewhere: saves the form as a new draft. */
  saveAsNew(): Promise<void>;
  /** Asks the seller first when this would replace newer changes. */
  restoreLostEdits(): Promise<void>;
  dropLostEdits(): void;

  /** `shown` is the draft that the seller saw: the save may have brought changes of others with it. */
  runBuilderAction<R>(
    task: (draft: Draft, shown: Draft) => R | Promise<R>,
    label?: string,
  ): Promise<Awaited<R> | undefined>;
  checkWithApproval(approval?: Approval): Promise<DraftCheck>;
  /** The same without a question. The seller can go on editing meanwhile. */
  checkQuietly(): Promise<DraftCheck>;
  setAttributeState(state: AttributeState): void;
  /** A text that changes when the draft, the stores or the attribute rules change. */
  signature(): string;
}

/** `ask` answers true when the seller agrees. */
export function createDraftEditor(ask: Ask): DraftEditor {
  const store = createFactStore();
  const { facts, change, signature } = store;
  const saves = createSaves(store);
  const reads = createReads(store, target => edit(target, null));
  const { accept, open, read, reread, create, createEmpty, readRecords, readStores } = reads;
  const run = createActionRunner(store, readRecords);
  let leaving: Promise<boolean> | undefined;
  /** The form that the seller agreed not to save. */
  let abandonedForm: DraftForm | undefined;

  async function start(selected = readStored(SELECTED_DRAFT)): Promise<void> {
    change({ pageOpen: true, stores: cachedCommandResult('stores.list') ?? facts().stores });
    await Promise.all([selected && open(selected), readRecords(), readKeptStores()]);
  }

  function readKeptStores(): Promise<boolean> {
    return readStores(() => invokeInBackground('stores.list'));
  }

  function end(): void {
    const unsaved = hasUnsaved();
    change({ pageOpen: false });
    if (unsaved && facts().draft?.form === abandonedForm) saves.stop();
    else if (unsaved) saves.save().catch(() => {});
  }

  /** Saves unsaved edits. When that fails, asks the seller whether to go on without saving. */
  async function saveOrAsk(question = LEAVE_UNSAVED): Promise<'saved' | 'not saved' | 'cancelled'> {
    if (!hasUnsaved()) return 'saved';
    try {
      await withTimeLimit(saves.save(), LEAVE_LIMIT);
      return 'saved';
    } catch {
      if (!hasUnsaved()) return 'saved';
      const { id } = openedDraft(facts());
      const deleted = facts().saveFailure.includes(DRAFT_GONE);
      if (!(await ask(deleted ? LEAVE_DELETED : question))) return 'cancelled';
      if (deleted) forgetEdits(id);
      return 'not saved';
    }
  }

  async function leave(): Promise<boolean> {
    if (!(await mayLeaveTyping(ask))) return false;
    // Text that is typed from now on would be lost.
    change({ leaving: true });
    const outcome = await saveOrAsk().finally(() => change({ leaving: false }));
    // The page may stay open after all. Then every later edit is saved as usual.
    if (outcome === 'not saved') abandonedForm = facts().draft?.form;
    return outcome !== 'cancelled';
  }

  /** Takes over text that is still being typed, and answers whether there are unsaved edits. */
  function hasUnsaved(): boolean {
    return !settleTyping() || hasUnsavedEdits(facts());
  }

  async function deleteDraft(): Promise<void> {
    const { id } = openedDraft(facts());
    if (!(await ask(DELETE_DRAFT))) return;
    await run(async () => {
      await invokeInBackground('builder.delete', { id }).catch(async failure => {
        if (!isGone(failure) && !(await isDeleted(id))) throw failure;
      });
      change({ ...NO_DRAFT, deleted: true });
      forgetEdits(id);
      forgetOffer(id);
      writeStored(SELECTED_DRAFT, null);
    });
  }

  function edit(patch: FormPatch, undoForm: DraftForm | null): void {
    const { draft } = facts();
    if (draft) replaceForm(patchedForm(draft.form, patch), undoForm);
  }

  function applyWithUndo(patch: FormPatch): void {
    edit(patch, facts().draft?.form ?? null);
  }

  function replaceForm(form: DraftForm, undoForm: DraftForm | null): void {
    const { draft } = facts();
    // Only such a draft can be saved.
    if (draft?.state !== 'editing') return;
    const edited: Draft = { ...draft, form };
    change({ draft: edited, undoForm, message: null });
    keepEdits(edited, facts().storedForm);
    saves.saveSoon();
  }

  function saveBuilderItem(): Promise<void> {
    settleTyping();
    return saves.save();
  }

  return {
    state: store.state,
    subscribe: store.subscribe,

    start,
    end,
    isPageOpen: () => facts().pageOpen,
    hasUnsavedEdits: hasUnsaved,
    mayLeave() {
      leaving ??= leave().finally(() => {
        leaving = undefined;
      });
      return leaving;
    },

    async openDraft(id) {
      if (!(await mayLeaveTyping(ask))) return;
      await run(async () => {
        if ((await saveOrAsk()) !== 'cancelled') await open(id);
      });
    },
    async createDraft(content) {
      if (!(await mayLeaveTyping(ask))) return;
      await run(async () => {
        const copied = content === 'copy' ? openedDraft(facts()).id : '';
        const outcome = await saveOrAsk(copied ? COPY_STORED : LEAVE_UNSAVED);
        if (outcome === 'cancelled') return;
        if (copied) accept(await create(copied));
        else await createEmpty();
      });
    },
    deleteDraft,
    refreshStores: () => readStores(() => invokeInBackground('stores.sync', {}, SERVICE_READ_LIMIT)),
    readStores: readKeptStores,
    refreshRecords: readRecords,

    editBuilderForm: patch => edit(patch, null),
    applyWithUndo,
    fillIn: patch => edit(patch, facts().undoForm),
    undo() {
      const { undoForm } = facts();
      if (undoForm) replaceForm(undoForm, null);
    },
    acceptBuilderItem: accept,
    forgetLeftOut: () => change({ leftOut: [] }),
    saveBuilderItem,
    async followStored() {
      const { draft } = facts();
      if (draft) await reread(draft);
    },
    async showStored() {
      settleTyping();
      await run(async () => {
        const { id } = openedDraft(facts());
        await read(id);
        forgetEdits(id);
      });
    },
    async saveAsNew() {
      if (!isTypingTaken()) return;
      await run(async () => {
        const deleted = openedDraft(facts());
        accept(await create(''));
        replaceForm(formForCopy(deleted), null);
        forgetEdits(deleted.id);
      });
    },
    async restoreLostEdits() {
      settleTyping();
      const { draft, lostEdits } = facts();
      if (!draft || !lostEdits) return;
      const newer = fieldsChangedSince(draft.form, lostEdits);
      if (newer.length > 0 && !(await ask(replaceNewer(newer)))) return;
      // Meanwhile another draft may have been opened.
      if (facts().lostEdits !== lostEdits) return;
      change({ lostEdits: null });
      applyWithUndo(form => withLostEdits(form, lostEdits));
      forgetOffer(draft.id);
    },
    dropLostEdits() {
      forgetOffer(openedDraft(facts()).id);
      change({ lostEdits: null });
    },

    runBuilderAction(task, label) {
      if (!isTypingTaken()) return Promise.resolve(undefined);
      return run(async () => {
        const shown = openedDraft(facts());
        await saveBuilderItem();
        const open = openedDraft(facts());
        try {
          return await task(open, shown);
        } catch (failure) {
          if (facts().pageOpen) await reread(open);
          if (!failureText(failure).includes(REVISION_CONFLICT)) throw failure;
          throw new Error('资料在别处有改动，已读取最新内容，请再试一次');
        }
      }, label);
    },
    ...createCheck(store, ask, accept),
    setAttributeState: attributeState => change({ attributeState }),
    signature,
  };
}
