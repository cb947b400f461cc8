import type { Draft, DraftCheck, DraftForm, DraftSku, DraftSummary } from '../../../contract/drafts.ts';
import { leavesDoubt } from '../../../contract/phrases.ts';
import { type AttributeState, builderCheckSignature } from '../../../contract/readiness/index.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import { followedState } from '../../kit/followed-state.ts';
import type { LostEdits } from './lost-edits.ts';

/** A change of the form. A function is given the form as it is now, whatever was on screen when it was made. */
export type FormPatch = Partial<DraftForm> | ((form: DraftForm) => Partial<DraftForm>);
export type ChangeForm = (patch: FormPatch) => void;

export interface BuilderStatusMessage {
  /** Of the draft that it is about. */
  id: string;
  kind: 'loading' | 'success' | 'warning' | 'error';
  text: string;
}

/** What is shown as it is known. */
interface Shown {
  /** Null until they were read. */
  records: DraftSummary[] | null;
  /** Why they were not; empty when they were, or are still being read. */
  recordsFailure: string;
  stores: StoreRecord[];
  draft: Draft | null;
  /** An action runs. */
  busy: boolean;
  /** The seller is on their way out, and only the last save holds them up. */
  leaving: boolean;
  /** Why the last save failed; empty once one succeeded. */
  saveFailure: string;
  error: string;
  message: BuilderStatusMessage | null;
  check: DraftCheck | null;
  attributeState: AttributeState | null;
  /** Edits of an earlier visit that were never saved, and when they were made; offered for this draft. */
  lostEdits: LostEdits | null;
}

/** What the editor knows. Everything else that the page shows follows from it. */
export interface Facts extends Shown {
  /** The very form that the sidecar has. While the draft has another one, there are unsaved edits. */
  storedForm: DraftForm | null;
  saving: boolean;
  /** The page is on show. Once it was left, whatever still runs changes nothing outside. */
  shown: boolean;
  /** The draft that was open last is gone by the seller's own will. */
  deleted: boolean;
  /** What the last check was made for. */
  checkedSignature: string;
  /** The form before the last change that can be taken back. */
  undoForm: DraftForm | null;
}

/** What the page shows. A change makes a new state; what did not change in it stays the same object. */
export interface EditorState extends Shown {
  /** The draft may be changed now. */
  editable: boolean;
  /** How far the draft is saved, in words. */
  saveStatus: string;
  /** The check still describes the draft as it is. */
  checkCurrent: boolean;
  canUndo: boolean;
}

/** Whatever is known about the open draft goes with it. */
export const NO_DRAFT = {
  draft: null,
  storedForm: null,
  saving: false,
  saveFailure: '',
  message: null,
  check: null,
  undoForm: null,
  lostEdits: null,
} satisfies Partial<Facts>;

const NOTHING_YET: Facts = {
  ...NO_DRAFT,
  records: null,
  recordsFailure: '',
  stores: [],
  shown: false,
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
  let facts = NOTHING_YET;
  let signed = { facts, signature: '' };
  const shown = followedState(stateOf(facts, signature));

  /** Reckoned only when it is asked for, and once for the same draft, stores and rules. */
  function signature(): string {
    const { draft, stores, attributeState } = facts;
    const before = signed.facts;
    if (draft !== before.draft || stores !== before.stores || attributeState !== before.attributeState) {
      signed = { facts, signature: draft ? builderCheckSignature(draft, stores, attributeState) : '' };
    }
    return signed.signature;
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

/** A change of the SKUs as they are when it is applied. */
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
  const { storedForm: _, shown: __, saving, deleted, checkedSignature, undoForm, ...known } = facts;
  const editable = facts.draft?.state === 'editing' && !facts.busy;
  // Once its product was created, a draft stays as it was checked.
  const settled = facts.draft?.state === 'created' || facts.draft?.state === 'ready';
  return {
    ...known,
    editable,
    saveStatus: saveStatus(facts),
    checkCurrent:
      facts.check !== null && (settled || (checkedSignature !== '' && checkedSignature === signature())),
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
