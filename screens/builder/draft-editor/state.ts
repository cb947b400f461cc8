import type {
  Draft,
  DraftCheck,
  DraftForm,
  DraftSku,
  DraftSummary,
} from '../../../contract/listings/drafts.ts';
import { type AttributeState, builderCheckSignature } from '../../../contract/readiness/index.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { followedState } from '../../kit/followed-state.ts';
import type { LostEdits } from './lost-edits.ts';

/** A change of the form. When it is a function, it gets the newest form, not the one that was on screen. */
export type FormPatch = Partial<DraftForm> | ((form: DraftForm) => Partial<DraftForm>);
export type ChangeForm = (patch: FormPatch) => void;

export interface BuilderStatusMessage {
  /** The id of the draft that the message is about. */
  id: string;
  /** The name of the action. */
  label: string;
  kind: 'loading' | 'success' | 'warning' | 'error';
  text: string;
  /** Shown in place of the text when the page lists the faults elsewhere. A screen reader reads the whole text. */
  brief?: string;
}

interface Opening {
  id: string;
  /** Empty while the draft is being read. */
  failure: string;
}

/** The facts that the page shows without any change. */
interface Shown {
  /** Null until they have been read. */
  records: DraftSummary[] | null;
  /** Why the last read of them failed; empty when it worked, or is still the first. */
  recordsFailure: string;
  /** Null until they have been read. */
  stores: StoreRecord[] | null;
  /** Why the last read of them failed. */
  storesFailure: string;
  readingStores: boolean;
  draft: Draft | null;
  /** The draft that is being opened, or could not be. */
  opening: Opening | null;
  /** An action runs. */
  busy: boolean;
  /** The seller is leaving the page, which waits for the last save. */
  leaving: boolean;
  /** Why the last save failed; empty after a save that worked. */
  saveFailure: string;
  error: string;
  message: BuilderStatusMessage | null;
  /** What isn't in the draft of the files that the seller has chosen, until they have read it. */
  leftOut: string[];
  check: DraftCheck | null;
  attributeState: AttributeState | null;
  /** Edits of an earlier visit that were not saved. The seller can restore them. */
  lostEdits: LostEdits | null;
}

/** All that the editor knows. What the page shows is computed from it. */
export interface Facts extends Shown {
  /** The form that the sidecar has. When the draft's form is another object, there are unsaved edits. */
  storedForm: DraftForm | null;
  saving: boolean;
  /** The builder page is open. After the seller has left it, a running action changes nothing outside the editor. */
  pageOpen: boolean;
  /** The seller has deleted the draft that was open. */
  deleted: boolean;
  /** The signature of the draft when it was checked. */
  checkedSignature: string;
  /** The form before the last change that the seller can undo. */
  undoForm: DraftForm | null;
}

/** What the page shows. Each change makes a new state, in which the unchanged parts are the same objects as before. */
export interface EditorState extends Shown {
  /** The draft can be changed now. */
  editable: boolean;
  /** The stored draft has all edits. */
  saved: boolean;
  /** Whether the draft is saved, as a text for the seller. */
  saveStatus: string;
  /** Nothing has changed since the check. */
  checkCurrent: boolean;
  canUndo: boolean;
}

/** The facts about the open draft, when none is open. */
export const NO_DRAFT = {
  draft: null,
  storedForm: null,
  saving: false,
  saveFailure: '',
  message: null,
  leftOut: [],
  check: null,
  undoForm: null,
  lostEdits: null,
} satisfies Partial<Facts>;

const INITIAL_FACTS: Facts = {
  ...NO_DRAFT,
  records: null,
  recordsFailure: '',
  stores: null,
  storesFailure: '',
  readingStores: false,
  opening: null,
  pageOpen: false,
  deleted: false,
  busy: false,
  leaving: false,
  error: '',
  checkedSignature: '',
  attributeState: null,
};

export type FactStore = ReturnType<typeof createFactStore>;

/** Holds the facts. `change` is the only way to change one. */
export function createFactStore() {
  let facts = INITIAL_FACTS;
  let computed = { facts, signature: '' };
  const shown = followedState(stateOf(facts, signature));

  /** Computed only when somebody needs it, and only once for the same draft, stores and attribute rules. */
  function signature(): string {
    const { draft, stores, attributeState } = facts;
    const before = computed.facts;
    if (draft !== before.draft || stores !== before.stores || attributeState !== before.attributeState) {
      computed = {
        facts,
        signature: draft ? builderCheckSignature(draft, stores ?? [], attributeState) : '',
      };
    }
    return computed.signature;
  }

  return {
    facts: () => facts,
    ...shown,
    signature,
    change(changes: Partial<Facts>): void {
      facts = { ...facts, ...changes };
      shown.change(stateOf(facts, signature));
    },
  };
}

export function patchedForm(form: DraftForm, patch: FormPatch): DraftForm {
  return { ...form, ...(typeof patch === 'function' ? patch(form) : patch) };
}

/** A patch that changes each SKU of the newest form. */
export function eachSku(change: (sku: DraftSku) => DraftSku): FormPatch {
  return ({ skus = [] }) => ({ skus: skus.map(change) });
}

export function openedDraft({ draft }: Facts): Draft {
  if (!draft) throw new Error('请先新建商品，或选择一条填写记录');
  return draft;
}

export function hasUnsavedEdits({ draft, storedForm }: Facts): boolean {
  return draft !== null && draft.form !== storedForm;
}

function stateOf(facts: Facts, signature: () => string): EditorState {
  const { storedForm: _, pageOpen: __, saving, deleted, checkedSignature, undoForm, ...known } = facts;
  const editable = facts.draft?.state === 'editing' && !facts.busy;
  // After its product was created, a draft can't change any more.
  const final = facts.draft?.state === 'created' || facts.draft?.state === 'ready';
  return {
    ...known,
    editable,
    saved: !hasUnsavedEdits(facts),
    saveStatus: saveStatus(facts),
    checkCurrent:
      facts.check !== null && (final || (checkedSignature !== '' && checkedSignature === signature())),
    canUndo: editable && undoForm !== null,
  };
}

function saveStatus(facts: Facts): string {
  if (!facts.draft) return facts.deleted ? '本机记录已删除' : '';
  if (facts.saving) return '正在保存…';
  if (leavesDoubt(facts.saveFailure)) return '保存结果待确认，内容仍在当前页面';
  if (facts.saveFailure) return '保存失败，内容仍在当前页面';
  return hasUnsavedEdits(facts) ? '有未保存的修改' : '已保存到本机';
}
