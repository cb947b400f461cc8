import type { Draft, DraftCheck, DraftForm, DraftSummary } from '../../contract/drafts.ts';
import type { AttributeState } from '../../contract/readiness/index.ts';
import type { StoreRecord } from '../../contract/stores.ts';
import type { invokeCommand } from '../kit/command.ts';

/** A change of the form. A function is given the form as it is now, whatever was on screen when it was made. */
export type FormPatch = Partial<DraftForm> | ((form: DraftForm) => Partial<DraftForm>);
export type ChangeForm = (patch: FormPatch) => void;

/**
 * Runs an action: one at a time, after everything typed has been saved. With a label the outcome is shown as the
 * draft's message, else only a failure is. Never fails; answers nothing when the action failed or another one runs.
 */
export type RunAction = <R>(
  task: (draft: Draft) => R | Promise<R>,
  label?: string,
) => Promise<Awaited<R> | undefined>;

export interface BuilderStatusMessage {
  id: string;
  kind: 'loading' | 'success' | 'warning' | 'error';
  text: string;
}

/** What the page shows. A change makes a new state; what did not change in it stays the same object. */
export interface EditorState {
  /** Null until they were read. */
  records: DraftSummary[] | null;
  stores: StoreRecord[];
  draft: Draft | null;
  /** The draft may be changed now. */
  editable: boolean;
  /** An action runs. */
  busy: boolean;
  /** How far the draft is saved, in words. */
  saveStatus: string;
  /** Why the last save failed; empty once one succeeded. */
  saveFailure: string;
  error: string;
  message: BuilderStatusMessage | null;
  check: DraftCheck | null;
  /** The check still describes the draft as it is. */
  checkCurrent: boolean;
  attributeState: AttributeState | null;
  canUndo: boolean;
  /** Edits of an earlier visit that were never saved, and when they were made; offered for this draft. */
  lostEdits: { form: DraftForm; at: number } | null;
}

export interface Question {
  title: string;
  content: string;
  okText: string;
  cancelText: string;
  danger?: boolean;
}

export interface EditorServices {
  invoke: typeof invokeCommand;
  /** Asks the seller; true when they agree. */
  ask(question: Question): Promise<boolean>;
}

/** Keeps one listing draft while the seller fills it: saves it, runs its actions, and guards it when they leave. */
export interface DraftEditor {
  state(): EditorState;
  /** Returns the function that stops listening. */
  subscribe(listener: () => void): () => void;

  /** Reads the records, the stores and the draft that was open last. */
  start(): Promise<void>;
  /** Saves what is left and lets go of the page. */
  end(): void;
  /** False once the page was left: whatever still runs then changes nothing outside. */
  shown(): boolean;
  /** Whether the page may be left: after saving, or with the seller's consent. */
  mayLeave(): Promise<boolean>;

  openDraft(id: string): Promise<void>;
  /** An empty draft, or a copy of the open one. */
  createDraft(content: 'empty' | 'copy'): Promise<void>;
  deleteDraft(): Promise<void>;
  refreshStores(): Promise<void>;

  editBuilderForm: ChangeForm;
  /** The same for a change of many things at once, which the seller can take back until the next edit. */
  applyWithUndo: ChangeForm;
  undo(): void;
  acceptBuilderItem(draft: Draft): void;
  saveBuilderItem(): Promise<void>;
  /** After a failed save: shows the draft as it is stored. The seller's own edits come back with `undo`. */
  readStored(): Promise<void>;
  restoreLostEdits(): void;
  dropLostEdits(): void;

  runBuilderAction: RunAction;
  checkWithApproval(): Promise<DraftCheck>;
  setAttributeState(state: AttributeState): void;
  /** Tells whether draft, stores and attribute rules are still the same as at another moment. */
  signature(): string;
}

export declare function createDraftEditor(services: EditorServices): DraftEditor;
