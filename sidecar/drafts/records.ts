import { usableForm } from '../../contract/draft-form.ts';
import { DRAFT_MARK, type Draft } from '../../contract/drafts.ts';
import { DRAFT_GONE, DRAFT_LOCKED } from '../../contract/phrases.ts';
import type { Kind, Records } from '../records.ts';
import { Refusal, revisionConflict } from '../refusal.ts';

const DRAFTS: Kind<Draft> = { name: 'drafts' };

/** In the order in which they were made. */
export function readDrafts(records: Records): Draft[] {
  return records.readAll(DRAFTS).map(usable);
}

export function lookUpDraft(records: Records, id: string): Draft | undefined {
  const draft = records.read(DRAFTS, id);
  return draft && usable(draft);
}

export function findDraft(records: Records, id: string): Draft {
  const draft = lookUpDraft(records, id);
  if (!draft) throw new Refusal(DRAFT_GONE, 'not_found');
  return draft;
}

/** Forms were once kept whatever their fields held. */
function usable(draft: Draft): Draft {
  return { ...draft, form: usableForm(draft.form) };
}

/** A draft that may still be changed. */
export function findEditable(records: Records, id: string): Draft {
  const draft = findDraft(records, id);
  if (draft.state !== 'editing') throw new Refusal(DRAFT_LOCKED, 'locked');
  return draft;
}

/** The same, for a change that was made to a certain revision. */
export function findRevision(records: Records, id: string, revision: number): Draft {
  const draft = findEditable(records, id);
  if (revision !== draft.revision) throw revisionConflict();
  return draft;
}

export function addDraft(records: Records, id: string, content: Pick<Draft, 'form' | 'assets'>): Draft {
  return keepDraft(records, {
    id,
    code: DRAFT_MARK + records.nextId('SP-'),
    revision: 1,
    state: 'editing',
    phase: 'editing',
    ...content,
    last_check: null,
    steps: {},
    task_record: null,
    source_goods_id: '',
    source_category: null,
    source_attributes: [],
    dimension_notices: [],
    copy_notices: [],
    copy_title_pending: false,
    folder_batches: [],
  });
}

export function keepDraft(records: Records, draft: Draft): Draft {
  records.write(DRAFTS, draft.id, draft);
  return draft;
}

/** Keeps what was filled in anew, as the draft's next revision. */
export function reviseDraft(
  records: Records,
  draft: Draft,
  content: Partial<Pick<Draft, 'form' | 'assets' | 'folder_batches'>>,
): Draft {
  return keepDraft(records, { ...draft, ...content, revision: draft.revision + 1 });
}

export function removeDraft(records: Records, id: string): void {
  records.remove(DRAFTS, findDraft(records, id).id);
}
